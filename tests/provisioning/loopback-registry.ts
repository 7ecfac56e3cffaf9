import { createReadStream, statSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { RuntimeDependencies } from "../../main/workbench/provisioning/runtime-dependencies.ts";

export interface LoopbackRegistry {
  address: string;
  /** The ranges that were asked for. */
  ranges: (string | undefined)[];
  close: () => void;
}

/** Serves one package archive, whole or in ranges, at any path of a loopback address. */
export async function serveArchive(archive: string): Promise<LoopbackRegistry> {
  const { size } = statSync(archive);
  const ranges: (string | undefined)[] = [];
  const server = createServer((request, response) => {
    const { range } = request.headers;
    ranges.push(range);
    const [start = 0, end = size - 1] = range?.replace("bytes=", "").split("-").map(Number) ?? [];
    response.writeHead(range ? 206 : 200, {
      "content-length": end + 1 - start,
      "content-range": `bytes ${start}-${end}/${size}`,
    });
    const file = createReadStream(archive, { start, end }).on("error", () => response.destroy());
    file.pipe(response).on("close", () => file.destroy());
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  const close = () => {
    server.close();
    server.closeAllConnections();
  };
  return { address: `http://127.0.0.1:${port}`, ranges, close };
}

/** The program's own preparation, with the loopback address in the place of the npm registry. */
export function dependenciesFrom(address: string, root: string): RuntimeDependencies {
  const fetchImpl: typeof fetch = async (url, init) => {
    const { pathname } = new URL(url instanceof Request ? url.url : url);
    const { body, status, headers } = await fetch(`${address}${pathname}`, init);
    // A new response doesn't tell where it came from, and so stands for the address asked for.
    return new Response(body, { status, headers });
  };
  return new RuntimeDependencies({ root, fetchImpl });
}
