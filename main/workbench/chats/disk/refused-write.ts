import { UserError } from "@zundra/protocol/user-error";

const texts: Readonly<Record<string, string>> = {
  ENOSPC: "local.feedback.diskFull",
  EACCES: "local.feedback.notWritable",
  EPERM: "local.feedback.notWritable",
  EROFS: "local.feedback.notWritable",
};

/** Why the disk didn't take a file of the program's own, in words for the user. */
export function refusedWrite(cause: unknown): Error | undefined {
  const text = texts[(cause as NodeJS.ErrnoException).code ?? ""];
  return text === undefined ? undefined : new UserError(text, {}, { cause });
}
