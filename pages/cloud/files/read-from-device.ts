import type { DownloadSource } from "@zundra/protocol/downloads";
import { isRecord } from "@zundra/protocol/values";
import { fromBase64, toBase64 } from "../bytes.ts";

type DeviceFile = Extract<DownloadSource, { device: unknown }>;

/** Asks the device for a part of a file that only it has. */
export type ReadRange = (
  file: DeviceFile["device"],
  range: { offset: number; length: number },
) => Promise<unknown>;

const longestRange = 1024 * 1024;

/** The bytes of a file on another device, as long as nobody changes it there. */
export async function* readFromDevice(
  { size, device }: DeviceFile,
  readRange: ReadRange,
  signal: AbortSignal,
): AsyncGenerator<Uint8Array, void, void> {
  let offset = 0;
  do {
    signal.throwIfAborted();
    const left = size - offset;
    // Of an empty file a byte is asked for too: that it still is empty.
    const length = Math.min(longestRange, Math.max(1, left));
    const answer = await readRange(device, { offset, length });
    const { data, ...facts } = isRecord(answer) ? answer : {};
    const isExpected =
      facts.offset === offset && facts.size === size && facts.version === device.version;
    if (!isExpected || typeof data !== "string" || data.length > Math.ceil(length / 3) * 4) {
      throw new Error("The local file changed. Open it again.");
    }
    const bytes = decoded(data);
    if (bytes?.length !== Math.min(length, left)) {
      throw new Error("Incomplete local file download");
    }
    yield bytes;
    offset += bytes.length;
  } while (offset < size);
  signal.throwIfAborted();
}

function decoded(data: string): Uint8Array | undefined {
  try {
    const bytes = fromBase64(data);
    return toBase64(bytes) === data ? bytes : undefined;
  } catch {
    return undefined;
  }
}
