/*
 * Moves files in ways that no shell command can: "exchange" swaps two names in one step, "exclusive" moves a file
 * only where none is. Both names lie in the folder in which it is started. Ends with 4 when a name is not as
 * expected, and with 1 when the disk can't do it.
 */
#define _GNU_SOURCE
#include <errno.h>
#include <stdio.h>
#include <string.h>

#ifdef __APPLE__
#define EXCHANGE RENAME_SWAP
#define EXCLUSIVE RENAME_EXCL
#define move(from, to, how) renamex_np(from, to, how)
#else
#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>
#define EXCHANGE 2
#define EXCLUSIVE 1
#define move(from, to, how) syscall(SYS_renameat2, AT_FDCWD, from, AT_FDCWD, to, how)
#endif

int main(int count, char **words) {
  if (count != 4) return 2;
  int exchange = strcmp(words[1], "exchange") == 0;
  if (!exchange && strcmp(words[1], "exclusive") != 0) return 2;
  if (move(words[2], words[3], exchange ? EXCHANGE : EXCLUSIVE) == 0) return 0;
  return errno == EEXIST || errno == ENOENT ? 4 : 1;
}
