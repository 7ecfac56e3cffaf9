import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { casManifest } from "@zundra/protocol/manifest";
import { sha256 } from "@zundra/system/sha256";
import { expect, onTestFinished, test, vi } from "vitest";
import type { MountGrant } from "../context.ts";
import { folderIdentity } from "./entry-status.ts";
import { scanDetailed, type ScanOrder } from "./scan.ts";

const MiB = 1024 * 1024;
const privateKey = "-----BEGIN PRIVATE KEY-----\n";

function folderWith(files: Record<string, string | Uint8Array>) {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "zundra-scan-")));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const put = (path: string, text: string | Uint8Array) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  };
  for (const [path, text] of Object.entries(files)) put(path, text);
  const mount: MountGrant = { root, identity: folderIdentity(root), policy: "cloud" };
  const git = (...args: string[]) =>
    execFileSync("git", ["-C", root, "-c", "user.name=a", "-c", "user.email=a", ...args], {
      stdio: "pipe",
    }).toString();
  const scan = (order?: ScanOrder) => {
    const result = scanDetailed(mount, order);
    const { entries, gitState } = result;
    // Whatever a scan gives can be sent.
    casManifest.parse({ workspaceId: "ws_1", baseRevision: null, entries, gitState });
    const tiers = Object.fromEntries(entries.map(({ relPath, tier }) => [relPath, tier]));
    return { ...result, tiers };
  };
  return { root, put, git, scan };
}

test("git and the user's rules decide what is left out, but for what git keeps", () => {
  const { git, scan } = folderWith({
    ".gitignore": "*.log\nlogs/\nlib/\n",
    "web [1]/.gitignore": "!lib/\n/top\n\\#a\n",
    "web [1]/lib/a.ts": "",
    "web [1]/lib/a.log": "",
    "web [1]/#a": "",
    "web [1]/top": "",
    "web [1]/in/top": "",
    "lib/a.ts": "",
    "A.LOG": "",
    "a.log": "",
    "logs/kept.txt": "",
    "logs/other.txt": "",
    "b/.gitignore": "!b.log",
    "b/b.log": "",
    "dist/x": "",
    "c/dist/kept": "",
    "node_modules/x": "",
  });
  git("init", "-q");
  git("add", "-f", "logs/kept.txt", "c/dist/kept");
  expect(Object.keys(scan().tiers)).toEqual([
    ".gitignore",
    ...(process.platform === "linux" ? ["A.LOG"] : []),
    "b/.gitignore",
    "b/b.log",
    "c/dist/kept",
    "logs/kept.txt",
    "web [1]/.gitignore",
    "web [1]/in/top",
    "web [1]/lib/a.ts",
  ]);
});

test("secrets are told of and never read, links stay inside, large files only if the cloud has them", () => {
  const { root, git, scan } = folderWith({
    ".env": "# no\nexport API_KEY=1\n  DB_URL = x\n",
    "key.txt": privateKey,
    "tracked.txt": privateKey,
    "binary.txt": `\0${privateKey}`,
    "README.md": "",
    "Readme.md": "",
  });
  git("init", "-q");
  git("add", "tracked.txt");
  symlinkSync("README.md", join(root, "in"));
  symlinkSync("/etc/passwd", join(root, "out"));
  for (const name of ["large", "prior"]) writeFileSync(join(root, name), Buffer.alloc(5 * MiB));
  writeFileSync(join(root, "huge"), "");
  truncateSync(join(root, "huge"), 513 * MiB);
  const prior = { size: 5 * MiB, sha256: sha256(Buffer.alloc(5 * MiB)) };
  const priorTierC = { prior, large: { ...prior, sha256: sha256("") } };
  const { entries, tiers } = scan({ priorTierC });
  expect(tiers).toEqual({
    ".env": "S",
    "README.md": "A",
    "binary.txt": "A",
    in: "L",
    "key.txt": "S",
    large: "B",
    prior: "C",
    "tracked.txt": "A",
  });
  expect(entries[0]).toMatchObject({ reason: "env_file", envKeys: ["API_KEY", "DB_URL"] });
  expect(entries.find(({ relPath }) => relPath === "key.txt")).toMatchObject({
    reason: "secret_pattern",
  });
});

test("a file whose stamp is the same isn't read again", () => {
  const { root, put, scan } = folderWith({ a: "1", b: "2", new: "3" });
  for (const name of ["a", "b"]) utimesSync(join(root, name), 1, 1);
  // Written at this very moment.
  vi.useFakeTimers({ toFake: ["Date"], now: 5_000_000 });
  onTestFinished(() => void vi.useRealTimers());
  utimesSync(join(root, "new"), 5000, 5000);
  const { statCache } = scan();
  expect(Object.keys(statCache)).toEqual(["a", "b"]);
  const hash = "0".repeat(64);
  const marked = Object.fromEntries(
    Object.entries(statCache).map(([path, known]) => [path, { ...known, sha256: hash }]),
  );
  put("b", "3!");
  const { entries } = scan({ statCache: marked });
  expect(entries).toMatchObject([hash, sha256("3!"), sha256("3")].map((sha256) => ({ sha256 })));
});

test("the repository is told as it is, with the committed versions of changed files", () => {
  const { put, git, scan } = folderWith({ a: "old", id_rsa: "old" });
  git("init", "-q", "-b", "main");
  expect(scan().gitState).toEqual({
    branch: "main",
    headCommit: null,
    detached: false,
    dirtyCount: 0,
  });
  git("add", ".");
  git("commit", "-qm", "First\tone");
  const head = git("rev-parse", "HEAD").trim();
  expect(scan().gitState).toMatchObject({ repoFingerprint: `root:${head}`, headCommit: head });
  git("remote", "add", "origin", "git@example.com:team/app.git");
  git("checkout", "-q", "--detach");
  put("a", "new");
  put("id_rsa", "new");
  const { gitState, headBlobs } = scan();
  expect(gitState).toMatchObject({
    repoFingerprint: "git:example.com/team/app",
    remoteUrl: "https://example.com/team/app",
    branch: null,
    detached: true,
    dirtyCount: 2,
    recentCommits: [{ subject: "First\tone", author: "a" }],
    headBaseBlobs: { a: { sha256: sha256("old"), size: 3 } },
  });
  expect(headBlobs).toEqual({ [sha256("old")]: Buffer.from("old").toString("base64") });
});

test("a look at a repository starts none of the programs that it names", () => {
  const { root, put, git, scan } = folderWith({ a: "old", ".gitattributes": "a filter=x diff=x" });
  git("init", "-q");
  git("add", ".");
  git("commit", "-qm", "a");
  const trace = join(root, "trace");
  const program = `touch '${trace}'; cat`;
  const settings = ["filter.x.clean", "filter.x.process", "diff.x.textconv", "diff.external"];
  for (const name of [...settings, "core.fsmonitor", "gpg.program"]) git("config", name, program);
  git("config", "filter.x.required", "true");
  git("config", "log.showSignature", "true");
  put("a", "new");
  expect(scan().gitState).toMatchObject({ dirtyCount: 1 });
  expect(existsSync(trace)).toBe(false);
});
