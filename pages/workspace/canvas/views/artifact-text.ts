/** That an article was saved, and where the agent finds it. An address is no longer than that. */
const savedNote =
  /The full content of the article at .{0,2000}? has been saved to:\s*.*\n*(?:You can use the view_file tool.*\n*)?/gi;

/** What tools write around the text of a file or an article, and no reader needs. */
export function cleanArtifactText(given: string, title = ""): string {
  const text = withoutTimes(given.trim())
    .replace(savedNote, "")
    .replace(/^---[^]*?---\s*\n/, "")
    .trim();
  const [, heading = "", rest = ""] = /^#[ \t]+([^\n]*)\n+([^]*)$/.exec(text) ?? [];
  const repeatsTitle = title.trim() !== "" && isSame(heading, title);
  return repeatsTitle ? rest.trim() : text;
}

const isSame = (one: string, other: string) =>
  one.trim().toLowerCase() === other.trim().toLowerCase();

const withoutTimes = (text: string) =>
  text.replace(/^Created At:.*\n?(?:Completed At:.*\n?)?(?:Title:.*\n?\s*)?/i, "");
