import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fetchFrom } from "../../../tests/doubles/fetch-from.ts";
import { CloudComputer } from "../../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";

const all = serviceForTests();
const MiB = 1024 * 1024;
let computer: CloudComputer;
let chats: Required<NonNullable<WorkspaceApi["chats"]>>;
let files: Map<string, Buffer>;

beforeEach(async () => {
  vi.stubGlobal("fetch", vi.fn(fetchFrom(all.service)));
  all.ada.chats.add({ id: "folder", scope: "folder", cwd: "cloud://harbour" });
  ({ files } = all.ada.chats.get("folder"));
  computer = new CloudComputer(all.service);
  await computer.open("folder");
  chats = computer.pages[0]?.api.chats as typeof chats;
});
afterEach(() => {
  computer.close();
  vi.unstubAllGlobals();
});

const downloads = () =>
  vi
    .mocked(fetch)
    .mock.calls.filter(([address]) => typeof address === "string" && address.startsWith("https:"))
    .length;
const contentAt = async (address: string) =>
  Buffer.from(await (await fetch(address)).arrayBuffer());

test("a file comes whole from wherever its parts are, each fetched once", async () => {
  const large = Buffer.concat([Buffer.alloc(24 * MiB, "a"), Buffer.from("end")]);
  files
    .set("large.mp4", large)
    .set("packed.mp3", Buffer.from("packed"))
    .set("small.mp3", Buffer.from("small"))
    .set("a.wav", Buffer.alloc(9));
  all.ada.chats.get("folder").packed.set("packed.mp3", "gzip").set("small.mp3", "zstd");
  for (const [name, bytes] of files) {
    expect((await contentAt(await chats.media("folder", name))).equals(bytes)).toBe(true);
  }
  // One of them comes with the answer; three of the large file's four parts are the same.
  expect(downloads()).toBe(4);
});

test("a break in the middle costs nothing, and what comes damaged isn't shown", async () => {
  const bytes = Buffer.alloc(3 * MiB, "sound");
  files.set("a.mp3", bytes);
  all.service.strike({ name: "answerLost", at: "GET blob", times: 1 });
  expect((await contentAt(await chats.media("folder", "a.mp3"))).equals(bytes)).toBe(true);
  all.service.strike({ name: "nonsense", at: "GET blob", times: 1 });
  await expect(chats.media("folder", "a.mp3")).rejects.toThrow("Download integrity failed");
});

test("on a full disk no part of a file is shown, and none is left", async () => {
  files.set("a.mp3", Buffer.alloc(3 * MiB, "sound"));
  computer.files.disk.free = 2 * MiB;
  await expect(chats.media("folder", "a.mp3")).rejects.toThrow("The disk is full.");
  expect(computer.files.size).toBe(0);
});

test("what the page has revoked leaves the disk", async () => {
  files.set("a.mp3", Buffer.alloc(MiB, "a")).set("b.mp3", Buffer.alloc(100_000));
  URL.revokeObjectURL(await chats.media("folder", "a.mp3"));
  await chats.media("folder", "b.mp3");
  expect(computer.files.size).toBe(100_000);
});

test("a recording that was attached offline can be played before it has gone up", async () => {
  await chats.get("folder");
  computer.setOnline(false);
  const blobUrl = URL.createObjectURL(new Blob(["sound"]));
  const [song] = await chats.attach("folder", [{ name: "song.mp3", blobUrl }]);
  const played = await fetch(await chats.media("folder", song!.path));
  expect([played.headers.get("content-type"), await played.text()]).toEqual([
    "audio/mpeg",
    "sound",
  ]);
});

test("texts and pictures open in the canvas, and a link leads to the file beside", async () => {
  files.set("site/a.html", Buffer.from("<h1>A</h1>")).set("site/b c.html", Buffer.from("B"));
  files.set("a.png", Buffer.from("89504e470d0a1a0a", "hex"));
  expect(await chats.readFile("folder", "site/a.html")).toMatchObject({ content: "<h1>A</h1>" });
  expect(await chats.readFile("folder", "a.png")).toMatchObject({
    kind: "image",
    dataUrl: "data:image/png;base64,iVBORw0KGgo=",
  });
  expect(await chats.readHtmlPreviewLink("folder", "site/a.html", "b%20c.html#end")).toMatchObject({
    content: "B",
    fragment: "end",
  });
  expect(await chats.files("cloud://harbour", "b c")).toEqual(["site/b c.html"]);
});

test("what was attached opens in the canvas as what its name says it is", async () => {
  const attached = ["plan.pdf", "plan.md"].map((name) => ({
    name,
    blobUrl: URL.createObjectURL(new Blob(["plan"])),
  }));
  const [pdf, text] = await chats.attach("folder", attached);
  expect(await chats.readFile("folder", pdf!.path)).toMatchObject({
    kind: "pdf",
    dataUrl: "data:application/pdf;base64,cGxhbg==",
  });
  expect(await chats.readFile("folder", text!.path)).toMatchObject({ ext: ".md", content: "plan" });
});

test("a picture of the web is fetched by this computer", async () => {
  const picture = "data:image/png;base64,iVBORw0KGgo=";
  computer.main.answer({ "chats:image": () => picture });
  expect(await chats.image("folder", "https://a.test/photo")).toBe(picture);
});

test.each([
  ["cloud://harbour", "/tmp/zundra-cloud-lease-1/workspace/docs/plan.md"],
  ["/home/ada/harbour", "/home/ada/harbour/docs/plan.md"],
  ["C:\\harbour", "C:\\harbour\\docs\\plan.md"],
])("a file of %s is found under %s, as its agent calls it", async (cwd, path) => {
  computer.main.answer({
    "chats:read-file": () => {
      throw new Error("There is no such file on this computer.");
    },
  });
  const elsewhere = all.ada.chats.add({ id: "elsewhere", scope: "folder", cwd });
  elsewhere.files.set("docs/plan.md", Buffer.from("one"));
  expect(await chats.readFile("elsewhere", path)).toMatchObject({ content: "one" });
});

test("a page of the cloud takes in files of its project, but no keys and nothing else of this computer", async () => {
  const asked: unknown[] = [];
  computer.main.answer({
    "chats:read-file": (_chat, path) => {
      asked.push(path);
      throw new Error("There is no such file.");
    },
  });
  const names = ["a.txt", ".env", "/%2Fhome/ada/a.txt", "..//home/ada/a.txt", "x/..%2F..%2Fa.txt"];
  const script = `<script>${names.map((name) => `fetch("${name}")`).join(";")}</script>`;
  files.set("site/a.html", Buffer.from(`${script}<img data-src="b.png" src="c.png">`));
  for (const name of ["site/a.txt", "site/.env"]) files.set(name, Buffer.from(`This is ${name}`));
  files.set("site/b.png", Buffer.from("b")).set("site/c.png", Buffer.from("c"));
  const page = await chats.readFile("folder", "site/a.html");
  const { previewContent = "" } = page as { previewContent?: string };
  expect(previewContent).toContain("This is site/a.txt");
  expect(previewContent).not.toContain("This is site/.env");
  expect(previewContent).toContain('<img data-src="b.png" src="data:image/png;base64,Yw==">');
  expect(asked).toEqual([]);
  await expect(
    chats.readHtmlPreviewLink("folder", "site/a.html", "/%2Fhome/ada/a.txt"),
  ).rejects.toThrow("This link leads out of the project.");
});
