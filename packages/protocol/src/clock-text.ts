const two = (value: number) => String(value).padStart(2, "0");

/** "3:20" or "1:02:03" */
export function clockText(seconds: number): string {
  const total = Math.floor(seconds);
  const hours = Math.floor(total / 3600);
  const [minutes, rest] = [Math.floor(total / 60) % 60, total % 60];
  return hours > 0 ? `${hours}:${two(minutes)}:${two(rest)}` : `${minutes}:${two(rest)}`;
}
