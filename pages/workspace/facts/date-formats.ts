const formats = new Map<string, Intl.DateTimeFormat>();

/**
 * A format under its name, made once for all that is drawn at the same time. It keeps the time zone in which it was
 * made, so none lives longer: whoever travels reads the clock of where they are.
 */
export function dateFormat(
  language: string,
  name: string,
  options: Intl.DateTimeFormatOptions,
): Intl.DateTimeFormat {
  const key = `${language} ${name}`;
  const format = formats.get(key) ?? new Intl.DateTimeFormat(language, options);
  if (formats.size === 0) queueMicrotask(() => formats.clear());
  formats.set(key, format);
  return format;
}
