/*
 * Runs a command in a terminal of its own: zundra-terminal <program> <arguments…>
 *
 * What the terminal shows goes to standard output as it is. Standard input brings one order a line:
 *   {"type":"data","data":"<base64>"}           typed into the terminal
 *   {"type":"resize","cols":110,"rows":36}
 *   {"type":"stop"}                              ends the command, as the end of the input does
 * Once the command runs, "ZUNDRA_PTY_PID <pid>" is told on standard error. Its exit code is ours.
 */
#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>
#ifdef __APPLE__
#include <util.h>
#else
#include <pty.h>
#endif

/* The longest order holds 256 KiB in base64. */
#define LONGEST_ORDER (512 * 1024)
/* What is typed after so much that the command doesn't read is dropped. */
#define MOST_TYPED (4 * 1024 * 1024)
#define GRACE_MS 500

static volatile sig_atomic_t stopped = 0;
static char order[LONGEST_ORDER];
static size_t order_length = 0;
/* Typed, and not yet taken by the terminal. */
static unsigned char *typed = NULL;
static size_t typed_length = 0;
/* Shown by the terminal, and not yet all taken by our reader. */
static char shown[65536];
static size_t shown_length = 0, passed_on = 0;

static void on_signal(int number) {
  (void)number;
  stopped = 1;
}

static int value_of(char letter) {
  static const char letters[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  const char *place = letter ? strchr(letters, letter) : NULL;
  return place ? (int)(place - letters) : -1;
}

static void type_base64(const char *text) {
  if (typed_length > MOST_TYPED) return;
  unsigned char *grown = realloc(typed, typed_length + strlen(text) + 1);
  if (!grown) return;
  typed = grown;
  unsigned int bits = 0;
  int count = 0;
  for (; *text; text++) {
    int value = value_of(*text);
    if (value < 0) break;
    bits = (bits << 6) | (unsigned int)value;
    count += 6;
    if (count < 8) continue;
    count -= 8;
    typed[typed_length++] = (unsigned char)(bits >> count);
  }
}

static void obey(int terminal, const char *line) {
  static const char data[] = "{\"type\":\"data\",\"data\":\"";
  unsigned short cols = 0, rows = 0;
  if (strncmp(line, data, sizeof data - 1) == 0) {
    type_base64(line + sizeof data - 1);
  } else if (sscanf(line, "{\"type\":\"resize\",\"cols\":%hu,\"rows\":%hu}", &cols, &rows) == 2) {
    struct winsize size = {.ws_row = rows, .ws_col = cols};
    ioctl(terminal, TIOCSWINSZ, &size);
  } else if (strcmp(line, "{\"type\":\"stop\"}") == 0) {
    stopped = 1;
  }
}

static void hear(int terminal) {
  char chunk[65536];
  ssize_t length = read(STDIN_FILENO, chunk, sizeof chunk);
  if (length == 0 || (length < 0 && errno != EINTR && errno != EAGAIN)) stopped = 1;
  for (ssize_t index = 0; index < length; index++) {
    if (chunk[index] == '\n') {
      order[order_length] = 0;
      obey(terminal, order);
      order_length = 0;
    } else if (order_length < sizeof order - 1) {
      order[order_length++] = chunk[index];
    }
  }
}

/* Gives whether there was something. Call it only when all before was passed on. */
static int take(int terminal) {
  ssize_t length = read(terminal, shown, sizeof shown);
  if (length <= 0) return 0;
  passed_on = 0;
  shown_length = (size_t)length;
  return 1;
}

static void pass_on(void) {
  ssize_t written = write(STDOUT_FILENO, shown + passed_on, shown_length - passed_on);
  if (written > 0) passed_on += (size_t)written;
  else if (errno != EINTR && errno != EAGAIN) passed_on = shown_length;
}

static void type_on(int terminal) {
  ssize_t written = write(terminal, typed, typed_length);
  if (written < 0 && errno != EINTR && errno != EAGAIN) typed_length = 0;
  if (written <= 0) return;
  typed_length -= (size_t)written;
  memmove(typed, typed + written, typed_length);
}

static int code_of(int status) {
  return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

/* Also ends what the command left in its group, while nobody else can have its number. */
static int has_ended(pid_t child, int *status) {
  siginfo_t found = {0};
  if (waitid(P_PID, (id_t)child, &found, WEXITED | WNOHANG | WNOWAIT) < 0) return errno != EINTR;
  if (found.si_pid != child) return 0;
  kill(-child, SIGKILL);
  waitpid(child, status, 0);
  return 1;
}

static int end(int terminal, pid_t child) {
  int status = 0;
  kill(-child, SIGHUP);
  kill(-child, SIGTERM);
  for (int waited = 0; waited < GRACE_MS; waited += 10) {
    if (has_ended(child, &status)) return code_of(status);
    /* Its farewell must not hold it up. */
    take(terminal);
    nanosleep(&(struct timespec){.tv_nsec = 10 * 1000 * 1000}, NULL);
  }
  kill(-child, SIGKILL);
  close(terminal);
  waitpid(child, &status, 0);
  return code_of(status);
}

int main(int count, char **words) {
  if (count < 2) return 64;
  struct sigaction action = {.sa_handler = on_signal};
  sigaction(SIGTERM, &action, NULL);
  sigaction(SIGINT, &action, NULL);
  signal(SIGPIPE, SIG_IGN);

  int terminal = -1;
  struct winsize size = {.ws_row = 24, .ws_col = 80};
  pid_t child = forkpty(&terminal, NULL, NULL, &size);
  if (child < 0) return 71;
  if (child == 0) {
    signal(SIGPIPE, SIG_DFL);
    execv(words[1], words + 1);
    _exit(127);
  }
  fcntl(terminal, F_SETFL, fcntl(terminal, F_GETFL) | O_NONBLOCK);
  fcntl(terminal, F_SETFD, FD_CLOEXEC);
  fprintf(stderr, "ZUNDRA_PTY_PID %d\n", (int)child);

  fcntl(STDOUT_FILENO, F_SETFL, fcntl(STDOUT_FILENO, F_GETFL) | O_NONBLOCK);
  int status = 0, is_over = 0;
  while (!stopped) {
    /* A slow reader holds the command back, but no order. */
    int is_free = passed_on == shown_length;
    short events = (short)((is_free ? POLLIN : 0) | (typed_length > 0 ? POLLOUT : 0));
    struct pollfd places[] = {
        {.fd = STDIN_FILENO, .events = POLLIN},
        {.fd = events ? terminal : -1, .events = events},
        {.fd = is_free ? -1 : STDOUT_FILENO, .events = POLLOUT},
    };
    if (poll(places, 3, is_over && is_free ? 0 : 100) < 0) {
      if (errno == EINTR) continue;
      break;
    }
    if (places[0].revents) hear(terminal);
    if (places[1].revents & POLLOUT) type_on(terminal);
    if (places[2].revents) pass_on();
    int has_taken = is_free && places[1].revents & (POLLIN | POLLHUP) && take(terminal);
    /* Its last words are out. */
    if (is_over && is_free && !has_taken) break;
    if (!is_over) is_over = has_ended(child, &status);
    /* The command runs on without its terminal. */
    if (!is_over && !has_taken && places[1].revents & POLLHUP) {
      nanosleep(&(struct timespec){.tv_nsec = 10 * 1000 * 1000}, NULL);
    }
  }
  return is_over ? code_of(status) : end(terminal, child);
}
