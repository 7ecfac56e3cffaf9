import { mkdirSync, mkdtempSync, realpathSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { RuntimeTurnInput } from "../../contracts/runtime-contract.ts";
import type { EngineSession } from "../session/engine-session.ts";
import { promptContent } from "./prompt-content.ts";

const root = realpathSync(mkdtempSync(join(tmpdir(), "zundra-prompt-")));
afterAll(() => rmSync(root, { recursive: true }));

function file(name: string, content = "text", size?: number): string {
  const path = join(root, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  if (size !== undefined) truncateSync(path, size);
  return path;
}

const mega = 1024 * 1024;
const session = (version: string, more: Partial<EngineSession> = {}) =>
  ({
    version,
    home: join(root, "home"),
    roots: [join(root, "project")],
    capabilities: { promptCapabilities: { image: true, embeddedContext: true } },
    media: { resources: [], nativeAssets: [] },
    skillSources: {},
    inference: {},
    ...more,
  }) as unknown as EngineSession;

type Attachment = Partial<RuntimeTurnInput["attachments"][number]>;

async function content(attachments: Attachment[], to = session("1.5.20"), permission = "ask") {
  const input = { prompt: " ", permission, attachments } as unknown as RuntimeTurnInput;
  const { blocks, media } = await promptContent(input, undefined, to);
  return { blocks, media };
}

const pdf = file("project/a.pdf", "%PDF");

test.each([
  [
    "a text",
    file("project/a.txt"),
    "1.5.20",
    { type: "text", text: expect.stringMatching(/"a.txt"\]\ntext$/) },
  ],
  ["a long text", file("project/long.txt", "", 4 * mega + 1), "1.5.20", { type: "resource_link" }],
  [
    "a picture",
    file("project/a.png"),
    "1.5.20",
    { type: "image", mimeType: "image/png", data: "dGV4dA==" },
  ],
  [
    "whatever else",
    file("project/a.xyz", "\0"),
    "1.5.20",
    { type: "resource_link", name: "a.xyz" },
  ],
  ["a PDF", pdf, "1.5.20", { text: expect.stringMatching(/\nZUNDRA_ATTACHMENT_[\da-f]{64}$/) }],
  ["a PDF", pdf, "1.5.27", { type: "resource", resource: { blob: "JVBERg==" } }],
  ["a PDF", pdf, "1.5.9", { text: expect.stringContaining("supplied directly as native media") }],
])("%s goes to the engine in its best way: %s, %s", async (_what, path, version, block) => {
  const { blocks, media } = await content([{ path, kind: "file" }], session(version));
  expect(blocks).toMatchObject([block]);
  expect(media.length).toBe(version === "1.5.9" ? 1 : 0);
});

test("what can't be sent is refused with a sentence", async () => {
  const outside = file("outside.txt");
  const large = ["b", "c"].map((name) => file(`project/${name}.pdf`, "", 13 * mega));
  const reference = { kind: "file", token: "@outside", startLine: 1, endLine: 2 } as const;
  const refusals: [Attachment[], string][] = [
    [[], "Enter a message or attach a file."],
    [[{ path: "a.txt" }], "Zundra attachments need absolute paths."],
    [[{ path: outside }], "The attachment is outside the authorized Zundra workspace."],
    [[{ path: outside, reference }], "This reference is outside the chat’s workspace."],
    [large.map((path) => ({ path })), "Inline Zundra attachments exceed the 24 MB request limit."],
  ];
  for (const [attachments, problem] of refusals) {
    await expect(content(attachments)).rejects.toThrow(problem);
  }
  const { blocks } = await content([{ path: outside, reference }], session("1.5.20"), "full");
  expect(blocks.at(-1)?.text).toBe(`Selected file lines: ${outside}#L1-L2`);
});
