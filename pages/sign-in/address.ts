/** The address with those of the parameters that say something. */
export function addressWith(base: string, parameters: Record<string, string | undefined>): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(parameters)) if (value) query.set(name, value);
  return query.size > 0 ? `${base}?${query.toString()}` : base;
}

export function errorAddress(
  base: string,
  kind: "cancelled" | "failed",
  lang: string | undefined,
): string {
  return addressWith(base, { error: kind, lang });
}
