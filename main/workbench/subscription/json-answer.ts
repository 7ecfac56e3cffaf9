const fenced = /```(?:json)?([^]*?)```/gi;

const isJson = (text: string): boolean => {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
};

/** The JSON in a model's answer, which may have wrapped it in words; without any, the text that comes nearest. */
export function extractJsonText(answer: string): string {
  const text = answer.trim();
  if (text === "" || isJson(text)) return text;
  const blocks = [...text.matchAll(fenced)].flatMap(([, content = ""]) => content.trim() || []);
  const candidates = [...blocks, between(text, "{", "}"), between(text, "[", "]")];
  return candidates.find((candidate) => candidate && isJson(candidate)) ?? blocks[0] ?? text;
}

const between = (text: string, first: string, last: string) =>
  text.slice(text.indexOf(first), text.lastIndexOf(last) + 1);
