/** Does the same with each entry, some at a time. The results are in the order of the entries. */
export async function sideBySide<Entry, Result>(
  entries: readonly Entry[],
  mostAtOnce: number,
  work: (entry: Entry, index: number) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const waiting = [...entries.entries()];
  const next = async () => {
    for (let found = waiting.shift(); found; found = waiting.shift()) {
      const [index, entry] = found;
      results[index] = await work(entry, index);
    }
  };
  await Promise.all(Array.from({ length: Math.min(mostAtOnce, entries.length) }, next));
  return results;
}
