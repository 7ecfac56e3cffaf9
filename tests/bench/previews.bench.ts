import { mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { createServer, get, type Server } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import sirv from "sirv";
import { previewCookie } from "../../main/workbench/projects/previews/preview-door.ts";
import { createStaticServer } from "../../main/workbench/projects/previews/static-server.ts";
import { type Benchmark, inTurns, medianTime } from "./benchmark.ts";

const page = (port: number) =>
  new Promise<void>((resolve, reject) => {
    const headers = { cookie: previewCookie("key", port) };
    const answered = get({ host: "127.0.0.1", port, headers, agent: false }, (response) => {
      response.resume().on("end", resolve);
    });
    answered.on("error", reject);
  });

/** From its making to the end of its first page. */
async function firstPage(server: Server): Promise<void> {
  await page(await listenOnLoopback(server));
  await closeServer(server);
}

export default [
  {
    what: "the first page of a static preview",
    against: "a bare sirv",
    aim: 1.5,
    async measure() {
      const folder = realpathSync(mkdtempSync(join(tmpdir(), "previews-bench-")));
      writeFileSync(join(folder, "index.html"), "<p>Lanterns on the river</p>".repeat(1000));
      const ours = () =>
        firstPage(createStaticServer(folder, { framedBy: [], key: "key", isOffline: () => false }));
      const theirs = () => firstPage(createServer(sirv(folder, { dev: true })));
      try {
        return await inTurns(
          9,
          () => medianTime(40, ours),
          () => medianTime(40, theirs),
        );
      } finally {
        rmSync(folder, { recursive: true });
      }
    },
  },
] satisfies Benchmark[];
