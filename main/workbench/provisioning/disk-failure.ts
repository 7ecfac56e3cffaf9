const noSpace = "There is not enough free disk space to prepare this agent.";
const notWritable = "Zundra can't write to the folder in which it keeps its agents.";

const sentences: Record<string, string> = {
  ENOSPC: noSpace,
  EDQUOT: noSpace,
  EACCES: notWritable,
  EPERM: notWritable,
  EROFS: notWritable,
  ENOTDIR: notWritable,
};

/** The disk, not the agent, is why a preparation failed. */
class DiskError extends Error {
  override name = "DiskError";
}

/** The same failure, but in words for the user when the disk refused to take something. */
export function explainDiskFailure(error: unknown): unknown {
  const { code = "", syscall } = error as NodeJS.ErrnoException;
  // `access` only asks: it is the agent's own file that lacks a permission.
  if (syscall === "access") return error;
  // Node tells ENOENT when it can't make the folders above a folder.
  const sentence = sentences[code] ?? (syscall === "mkdir" ? notWritable : undefined);
  return sentence === undefined ? error : new DiskError(sentence, { cause: error });
}
