import { nextStep } from "@zundra/system/steps";
import { BridgeError } from "./context.ts";

/** Characters; four of them are three bytes. */
const pieceLength = 1024 * 1024;

/**
 * The bytes of a long text, piece by piece, so that nothing else has to wait. Fails with "scope" unless the text is
 * Base64 exactly as it is written when the bytes are encoded again.
 */
export async function* exactBase64(text: string): AsyncGenerator<Buffer, void, void> {
  for (let at = 0; at < text.length; at += pieceLength) {
    await nextStep();
    const piece = text.slice(at, at + pieceLength);
    const bytes = Buffer.from(piece, "base64");
    const isWhole = at + pieceLength >= text.length || !piece.includes("=");
    if (!isWhole || bytes.toString("base64") !== piece) throw new BridgeError("scope");
    yield bytes;
  }
}
