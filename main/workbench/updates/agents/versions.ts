const versionLine =
  /^(?:(?:codex-cli|codex|claude code|claude|agy|antigravity cli|antigravity)\s+)?v?(\d+\.\d+\.\d+(?:-[\da-z.-]+)?)(?:\+[\da-z.-]+)?(?:[^\S\r\n]*\([^\r\n]*\))?$/i;

/** The version in what a tool or registry tells, such as "codex-cli 0.166.0". Null for any other text. */
export function versionOf(value: unknown): string | null {
  if (typeof value !== "string" || value.length > 300) return null;
  return versionLine.exec(value.trim())?.[1] ?? null;
}
