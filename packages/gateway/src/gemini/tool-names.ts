/** Characters that a function's name may have. */
const longest = 64;

/**
 * The name by which the Gemini API knows an agent's tool. The same tool always has the same, so that
 * earlier calls fit whatever tools there are now. Of a long one the end stays: it tells most.
 */
export function functionName(name: string, namespace = ""): string {
  const whole = namespace ? `${namespace.replace(/_+$/, "")}__${name}` : name;
  const safe = whole.replace(/[^\w.:-]/g, "_");
  if (safe === whole && /^[a-z_]/i.test(whole) && whole.length <= longest) return whole;
  const mark = `t${digest(whole)}_`;
  return mark + safe.slice(-(longest - mark.length));
}

/** FNV-1a over the character codes. */
function digest(text: string): string {
  let hash = 0x811c9dc5;
  for (let index = 0; index < text.length; index += 1) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193);
  }
  return (hash >>> 0).toString(36);
}
