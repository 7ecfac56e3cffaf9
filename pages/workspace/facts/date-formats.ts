const formats = new Map<string, Intl.DateTimeFormat>();

/** In milliseconds. A format keeps the time zone in which it was made, and whoever travels reads the clock of where they are. */
const longestLife = 60_000;

/** A format under its name: making one takes longer than drawing a message. */
export function dateFormat(
  language: string,
  name: string,
  options: Intl.DateTimeFormatOptions,
): Intl.DateTimeFormat {
  const key = `${language} ${name}`;
  const format = formats.get(key) ?? new Intl.DateTimeFormat(language, options);
  if (formats.size === 0) setTimeout(() => formats.clear(), longestLife);
  formats.set(key, format);
  return format;
}
