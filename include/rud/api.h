/* RUD_API marks the symbols that the library exports. You need not include this file. */
#ifndef RUD_API_H
#define RUD_API_H

#define RUD_API __attribute__((visibility("default")))

#endif
