/**
 * How long this process has worked, in milliseconds. Unlike a clock it doesn't go on while other programs have their
 * turn, so a limit of it holds on a busy computer, too.
 */
export function workTime(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}
