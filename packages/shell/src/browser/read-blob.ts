import type { Session } from "./connection.ts";

const portion = 256 * 1024;

interface Evaluated {
  result: { objectId?: string };
  exceptionDetails?: { exception?: { description?: string } };
}

/**
 * What an expression of a page gives as a `Blob`, or nothing where it gives none. It comes in portions:
 * as one text, each megabyte would hold the main process for a while.
 */
export async function readBlob(
  session: Session,
  evaluation: { expression: string; uniqueContextId?: string | undefined },
  maximumBytes = Infinity,
): Promise<Buffer | undefined> {
  const { result, exceptionDetails } = await session.send<Evaluated>("Runtime.evaluate", {
    ...evaluation,
    awaitPromise: true,
    userGesture: true,
  });
  if (exceptionDetails) {
    const { description = "The page has no such file." } = exceptionDetails.exception ?? {};
    throw new Error(description.split("\n")[0]);
  }
  const { objectId } = result;
  if (!objectId) return undefined;
  try {
    const { result: size } = await session.send<{ result: { value: number } }>(
      "Runtime.callFunctionOn",
      { objectId, functionDeclaration: "function () { return this.size }", returnByValue: true },
    );
    if (size.value > maximumBytes) throw new Error("The file is too large.");
    const { uuid } = await session.send<{ uuid: string }>("IO.resolveBlob", { objectId });
    const bytes = Buffer.allocUnsafe(size.value);
    for (let length = 0; length < bytes.length;) {
      const read = { handle: `blob:${uuid}`, size: portion };
      const { data } = await session.send<{ data: string }>("IO.read", read);
      const written = bytes.write(data, length, "base64");
      if (written === 0) throw new Error("The file has gone.");
      length += written;
    }
    return bytes;
  } finally {
    session.tell("Runtime.releaseObject", { objectId });
  }
}
