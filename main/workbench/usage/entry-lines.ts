import type { PausingWork } from "@zundra/system/steps";

/** How much is written or read at a time: about two milliseconds' work. */
const partLength = 16 * 1024;

/**
 * The text of a JSON object whose last field has many entries. They stand on lines of their own, so that
 * they can be read part by part, too:
 *
 *     {"format":1,"events":{
 *     "id":{…}
 *     ,"id":{…}
 *     }}
 */
export function* entryLines(
  fields: object,
  name: string,
  entries: ReadonlyMap<string, unknown>,
): Generator<string, void, void> {
  let part = `${JSON.stringify(fields).slice(0, -1)},"${name}":{\n`;
  let separator = "";
  for (const [key, value] of entries) {
    part += `${separator}${JSON.stringify(key)}:${JSON.stringify(value)}\n`;
    separator = ",";
    if (part.length < partLength) continue;
    yield part;
    part = "";
  }
  yield `${part}}}\n`;
}

/** Gives the object in parts, each with some of its entries; whole, when it hasn't the form above. */
export function* parseEntryLines(
  text: Buffer,
  name: string,
  take: (part: unknown) => void,
): PausingWork<void> {
  const start = text.indexOf("\n") + 1;
  const opening = text.toString("utf8", 0, start);
  const end = text.lastIndexOf("\n}}") + 1;
  if (!opening.endsWith(`"${name}":{\n`) || end < start) {
    take(JSON.parse(text.toString()));
    return;
  }
  for (let at = start; at < end; yield) {
    const next = text.indexOf("\n", at + partLength) + 1;
    const stop = next === 0 || next > end ? end : next;
    take(JSON.parse(`${opening}${text.toString("utf8", at, stop).replace(/^,/, "")}}}`));
    at = stop;
  }
  take(JSON.parse(opening + text.toString("utf8", end)));
}
