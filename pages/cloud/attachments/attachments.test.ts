import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudComputer } from "../../../tests/doubles/cloud-computer.ts";
import { fetchFrom } from "../../../tests/doubles/fetch-from.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { FolderEntry } from "./folder-entries.ts";
import { packFolder } from "./pack-folder.ts";
import { relayLocalAttachment, relayLocalFolder } from "./relay-file.ts";

const all = serviceForTests();
let computer: CloudComputer;
let chats: Required<NonNullable<WorkspaceApi["chats"]>>;

beforeEach(async () => {
  vi.stubGlobal("fetch", fetchFrom(all.service));
  const folder = all.ada.chats.add({ id: "folder", scope: "folder", cwd: "cloud://harbour" });
  folder.files.set("docs/plan.md", Buffer.from("one\ntwo\nthree"));
  all.ada.chats.add({ id: "other", title: "Plan the harbour" });
  computer = new CloudComputer(all.service);
  await computer.open("folder");
  chats = computer.pages[0]?.api.chats as typeof chats;
});
afterEach(() => {
  computer.close();
  vi.unstubAllGlobals();
});

test("files and other chats are found, and of a file the lines that are meant go along", async () => {
  const { items } = await chats.contextCandidates({ chatId: "folder", query: "plan" });
  expect(items.map(({ id }) => id).toSorted()).toEqual(["docs/plan.md", "other"]);
  const named = await chats.contextCandidates({ chatId: "folder", query: "files:plan#L2" });
  expect(named.items.map(({ id }) => id)).toEqual(["docs/plan.md"]);
  const file = items.find(({ kind }) => kind === "file")!;
  const reference = { kind: "file", token: "@plan", startLine: 2, endLine: 2 } as const;
  const { id, ...attached } = await chats.contextReference("folder", file, reference);
  expect(attached).toMatchObject({ name: "docs/plan.md", size: 3, reference });
  expect(all.ada.attachments.read("folder", id).toString()).toBe("two");
});

const uuid = "0a0b0c0d-0000-4000-8000-000000000001";

interface Step {
  operation: string;
  size?: number;
  kind?: string;
  offset?: number;
  data?: string;
}

/** A device that has `known` bytes already, and binds what it got to `path`. */
function device({ known = 0, path = `zundra-local-context:${uuid}` } = {}) {
  const steps: string[] = [];
  const sent = { size: 0, kind: "file", text: "" };
  const request = async (_path: string, _method?: string, body?: unknown): Promise<unknown> => {
    const { transfer } = body as { transfer: Step };
    const { operation, size, kind, offset = 0, data = "" } = transfer;
    steps.push(operation);
    if (operation === "begin") Object.assign(sent, { size, kind });
    if (operation === "begin") return { offset: known };
    const bytes = Buffer.from(data, "base64");
    sent.text += bytes.toString();
    if (operation === "write") return { offset: offset + bytes.length };
    return { id: `context-local:${uuid}`, path, name: "a", kind: sent.kind, size: sent.size };
  };
  return { steps, sent, request };
}
const file = { chatId: "folder", name: "a", blob: new Blob(["a".repeat(600_000)]) };

test("a file for another device goes on where it was, and a wrong binding is called off", async () => {
  const half = device({ known: 524_288 });
  expect(await relayLocalAttachment(half, file)).toMatchObject({ size: 600_000 });
  expect(half.steps).toEqual(["begin", "write", "commit"]);
  const wrong = device({ path: `zundra-local-context:${uuid.replace("1", "2")}` });
  await expect(relayLocalAttachment(wrong, file)).rejects.toThrow("Invalid attachment binding");
  expect(wrong.steps.at(-1)).toBe("cancel");
});

const MiB = 1024 * 1024;

const notThere = () => Promise.reject(new DOMException("Not there", "NotFoundError"));

/** Has the user pick a folder in a browser without the program. */
function sendFolder(names: readonly string[]) {
  async function* values() {
    for (const name of names)
      yield { kind: "file", name, getFile: async () => new File([name], name) };
  }
  const folder = { name: "harbour", getFileHandle: notThere, values };
  vi.stubGlobal("showDirectoryPicker", async () => folder);
  return chats.attachFolder("folder");
}

test("a folder goes up without its secrets, small files together, and each content once", async () => {
  const key = "-----BEGIN RSA PRIVATE KEY-----";
  const found: FolderEntry[] = Object.entries({
    "a.txt": "same",
    "docs/b.txt": "same",
    "c.png": "picture",
    "empty.txt": "",
    "large.bin": "0".repeat(9 * MiB),
    "note.txt": `one\n${key}`,
    ".env.local": "KEY=1",
  }).map(([path, text]) => ({ path, file: new File([text], path, { lastModified: 1 }) }));
  const packed = await packFolder([...found, { path: "nothing", directory: true }]);
  expect(packed.entries.map(({ relPath, tier }) => `${tier} ${relPath}`)).toEqual([
    "A a.txt",
    "A docs/b.txt",
    "A c.png",
    "A empty.txt",
    "C large.bin",
    "D nothing",
  ]);
  const [a, b, picture] = packed.entries;
  expect(a).toMatchObject({ packSha256: packed.packs[0]?.sha256 });
  expect({ ...b, relPath: "a.txt" }).toEqual(a);
  expect(picture).not.toHaveProperty("packSha256");
  expect(packed.packs).toMatchObject([{ codec: "zstd" }]);
  // The archive, the picture, and the one piece that the large file repeats with its end.
  expect(packed.objects.size).toBe(4);
});

test("a folder that a page sends is one that the service can read, also over a line that breaks", async () => {
  all.service.strike({ name: "lineCut", at: "PUT blob", times: 1 });
  expect(await sendFolder(["a.txt", "b.png"])).toMatchObject([{ name: "harbour", kind: "folder" }]);
});

test("a folder of more files than the cloud takes isn't sent", async () => {
  const names = Array.from({ length: 5001 }, (_, index) => `${index}`);
  await expect(sendFolder(names)).rejects.toThrow("up to 5,000 files");
});

test("a folder goes there without its secrets", async () => {
  const { sent, request } = device();
  const names = ["a.txt", ".env", "node_modules/b.js"];
  async function* entries() {
    for (const path of names) yield { path, file: new File(["text"], path) };
  }
  await relayLocalFolder({ request }, { chatId: "folder", name: "a", entries: entries() });
  const { files } = JSON.parse(sent.text) as { files: { path: string }[] };
  expect(files.map(({ path }) => path)).toEqual(["a.txt"]);
});
