const longest = 40;
const letters = "abcdefghijklmnopqrstuvwxyz0123456789";

const randomEnd = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(4)), (byte) => letters[byte % letters.length]);

/** Nobody else has it, as far as one can tell without asking. */
export const withRandomEnd = (slug: string): string =>
  `${slug.slice(0, 42)}-${randomEnd().join("")}`;

/** What the assistant is called in addresses, made once from its first name. `taken`: also by archived ones. */
export function assistantSlug(name: string, taken: readonly string[]): string {
  const plain = name
    .normalize("NFKD")
    .replace(/[\u0300-\u036f]/g, "")
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
  const begun = /^\d/.test(plain) ? `a-${plain}` : plain;
  const base = begun.slice(0, longest).replace(/-+$/, "") || "assistant";
  const numbered = Array.from({ length: 98 }, (_, at) => `${base}-${at + 2}`);
  return [base, ...numbered].find((slug) => !taken.includes(slug)) ?? withRandomEnd(base);
}
