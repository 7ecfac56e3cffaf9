import type { Session } from "../browser/connection.ts";

interface Loaded {
  resource: { success: boolean; stream?: string; headers?: Record<string, string> };
}

/**
 * Gives what is at the address as a data address. The browser fetches it for the page, with its logins: the page
 * itself may not read what other hosts have, such as most pictures of the web.
 */
export async function readResource(
  session: Session,
  frameId: string,
  url: string,
): Promise<string> {
  const options = { disableCache: false, includeCredentials: true };
  const { resource } = await session.send<Loaded>("Network.loadNetworkResource", {
    frameId,
    url,
    options,
  });
  const { success, stream: handle, headers = {} } = resource;
  if (!success || handle === undefined) throw new Error("The picture can’t be loaded.");
  const pieces: Buffer[] = [];
  try {
    for (let isWhole = false; !isWhole;) {
      const piece = await session.send<{ data: string; base64Encoded?: boolean; eof: boolean }>(
        "IO.read",
        { handle },
      );
      pieces.push(Buffer.from(piece.data, piece.base64Encoded ? "base64" : "utf8"));
      isWhole = piece.eof;
    }
  } finally {
    session.tell("IO.close", { handle });
  }
  const type = Object.entries(headers).find(([name]) => name.toLowerCase() === "content-type")?.[1];
  return `data:${type?.split(";")[0] ?? "image/png"};base64,${Buffer.concat(pieces).toString("base64")}`;
}

/** Runs in the page: the file that a data address stands for. */
export const blobFrom = (address: string): string => `(() => {
  const [head, data] = ${JSON.stringify(address)}.split(",");
  return new Blob([Uint8Array.fromBase64(data)], { type: head.slice(5, -7) });
})()`;
