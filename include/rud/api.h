/* Marks what the library exports. The other headers include this one. */
#ifndef RUD_API_H
#define RUD_API_H

#define RUD_API __attribute__((visibility("default")))

#endif
