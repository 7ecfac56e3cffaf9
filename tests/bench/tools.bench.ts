import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { readPage } from "@zundra/gateway/research/reading-threads";
import { programFolder } from "@zundra/system/program-folder";
import { Tokenizer } from "htmlparser2";
import { noMail } from "../../main/workbench/contracts/peer-mail.ts";
import { gatewayFunctions } from "../../main/workbench/tools/gateway-functions.ts";
import { ToolService } from "../../main/workbench/tools/service/tool-service.ts";
import { type Benchmark, inTurns, medianTime } from "./benchmark.ts";

const tool = "list_peer_sessions";

/** A turn whose agent reaches the tools as every agent does. */
async function withTools<Result>(
  work: (ask: () => Promise<unknown>, direct: () => Promise<unknown>) => Promise<Result>,
): Promise<Result> {
  const root = mkdtempSync(join(tmpdir(), "tools-bench-"));
  const service = new ToolService({
    root,
    gateway: gatewayFunctions(),
    bridge: {
      command: process.execPath,
      args: [join(programFolder, "dist/helpers/tool-bridge.mjs")],
    },
    peers: { call: () => Promise.resolve({ sessions: [] }), take: () => noMail },
  });
  const lease = await service.beginTurn({ chatId: "chat", turnId: "turn" });
  const client = new Client({ name: "bench", version: "1" });
  await client.connect(new StdioClientTransport(lease.mcp));
  let count = 0;
  try {
    return await work(
      () => client.callTool({ name: tool }),
      () => lease.call(tool, {}, `${(count += 1)}`),
    );
  } finally {
    await client.close();
    await service.stop();
    rmSync(root, { recursive: true });
  }
}

const article = `<section class="part" data-id="17"><h2 id="birds">Birds of the lake</h2><p>The great crested grebe
dives for <b>fish</b> and <a href="/insects?from=lake&amp;page=2">insects</a>, and carries its chicks.</p>
<ul><li>Spring</li><li>Autumn</li></ul><img src="/grebe.jpg" srcset="/small.jpg 1x, /large.jpg 2x"></section>\n`;

const page = Buffer.from(`<title>Lake</title><main>${article.repeat(5_000_000 / article.length)}`);

const ignored = new Proxy({} as ConstructorParameters<typeof Tokenizer>[1], {
  get: () => () => undefined,
});

const tokenize = () => {
  const tokenizer = new Tokenizer({ decodeEntities: true }, ignored);
  tokenizer.write(page.toString());
  tokenizer.end();
};

export default [
  {
    what: "a call through bridge and service",
    against: "5 ms more than one without them",
    aim: 1,
    measure: () =>
      withTools(async (ask, direct) => ({
        ours: await medianTime(300, ask),
        theirs: 5 + (await medianTime(300, direct)),
      })),
  },
  {
    what: "100 calls at once through the bridge",
    against: "one after the other",
    aim: 1,
    measure: () =>
      withTools((ask) => {
        const each = Array.from({ length: 100 }, () => ask);
        return inTurns(
          9,
          () => medianTime(1, () => Promise.all(each.map((one) => one()))),
          () =>
            medianTime(1, async () => {
              for (const one of each) await one();
            }),
        );
      }),
  },
  {
    what: "read a page of 5 MB, in a thread",
    against: "htmlparser2's tokenizer, which keeps nothing",
    aim: 3,
    measure: () =>
      inTurns(
        15,
        () =>
          medianTime(1, () =>
            readPage({ bytes: page, type: "text/html", address: "https://example.org/" }),
          ),
        () => medianTime(1, tokenize),
      ),
  },
] satisfies Benchmark[];
