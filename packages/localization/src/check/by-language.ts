/** A table with one value for several languages in a row: `{ "ar fa ur": "؟" }`. */
export function byLanguage<Value>(rows: Readonly<Record<string, Value>>) {
  return new Map(
    Object.entries(rows).flatMap(([ids, value]) =>
      ids.split(" ").map((id): [string, Value] => [id, value]),
    ),
  );
}

export const words = (text: string) => new Set(text.trim().split(/\s+/));
