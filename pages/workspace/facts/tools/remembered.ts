const maxTexts = 1000;
const maxLength = 100;

/**
 * The same function for texts of which a transcript holds few, again and again, such as names of
 * tools: what it gave for one is kept.
 */
export function rememberedByText<Value>(find: (text: string) => Value): (text: string) => Value {
  const known = new Map<string, Value>();
  return (text) => {
    const earlier = known.get(text);
    if (earlier !== undefined) return earlier;
    const value = find(text);
    if (known.size >= maxTexts) known.clear();
    if (text.length <= maxLength) known.set(text, value);
    return value;
  };
}
