/** Google's and OpenAI's keys, and the head of a web token. */
const credential = /AIza[\w-]{20}|sk-[\w-]{12}|eyJ[\w-]+\./;

/** A short technical name that can hold neither words of a user nor a secret. */
export function safeLabel(value: unknown): string | undefined {
  if (typeof value !== "string" || !/^[A-Za-z0-9][\w.:/-]{0,119}$/.test(value)) return undefined;
  return credential.test(value) ? undefined : value;
}

/** A time in the one form that sorts as text and names its month. */
export function iso(value: unknown): string | undefined {
  const date = new Date(typeof value === "string" ? value : Number.NaN);
  if (Number.isNaN(date.getTime())) return undefined;
  const text = date.toISOString();
  return text.length === 24 ? text : undefined;
}
