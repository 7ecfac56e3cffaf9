import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import {
  authorizeMount,
  findMovedMountRoot,
  mountAdmission,
  mountPolicy,
} from "./mount-admission.ts";

test.each([
  ["/Users/u", "forbidden"],
  ["/Users/u/", "forbidden"],
  ["/", "forbidden"],
  ["/Users/u/.ssh/keys", "forbidden"],
  ["/Users/u/Library/CloudStorage/Drive/x", "managed"],
  ["/Users/u/Library/Caches", "forbidden"],
  ["/Library/x", "forbidden"],
  ["/usr/bin", "forbidden"],
  ["/Users/u/Documents", "local-only"],
  ["/Users/u/Documents/app", "project"],
  ["/Users/us", "project"],
])("%s is %s", (path, admission) => {
  expect(mountAdmission(path, "/Users/u", false)).toBe(admission);
});

test("Windows finds its folders in any letter case", () => {
  expect(mountAdmission("C:\\PROGRAM FILES\\App", "C:\\Users\\u", true)).toBe("forbidden");
  expect(mountAdmission("C:\\Users\\u\\DESKTOP", "C:\\Users\\u", true)).toBe("local-only");
});

const policy = (path: string) => mountPolicy(path, "/home/u", "/scratch", false);

test("folders that many share may only be read", () => {
  expect(["/tmp", "/scratch", "/home/u/Documents"].map(policy)).toEqual(
    Array(3).fill("bridge-only"),
  );
  expect(["/tmp/x", "/home/u/Documents/a"].map(policy)).toEqual(["sparse", "sparse"]);
});

function places() {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "zundra-admission-")));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const home = join(folder, "people/me");
  for (const name of [".ssh", ".zundra", "app", "Documents", "programs/zundra/dist"]) {
    mkdirSync(join(home, name), { recursive: true });
  }
  const admit = (path: string) =>
    authorizeMount(path, { home, own: [join(home, ".zundra"), join(home, "programs/zundra")] });
  return { folder, home, admit };
}

test("neither a protected folder, what holds the program, nor a link into one or out of one can be mounted", () => {
  const { folder, home, admit } = places();
  symlinkSync(join(home, ".ssh"), join(home, "app/keys"));
  symlinkSync(join(home, "app"), join(home, ".ssh/app"));
  for (const path of [
    join(home, "app/keys"),
    join(home, ".ssh/app"),
    home,
    join(folder, "people"),
    join(home, "programs"),
    join(home, "programs/zundra/dist"),
  ]) {
    expect(() => admit(path)).toThrow("protected_directory");
  }
  writeFileSync(join(home, "file"), "");
  for (const path of ["app", join(home, "file")]) expect(() => admit(path)).toThrow("scope");
  expect(() => admit(join(home, "gone"))).toThrow("ENOENT");
});

test("a personal folder that leads to a project stays on this computer", () => {
  const { home, admit } = places();
  symlinkSync(join(home, "app"), join(home, "Desktop"));
  expect(admit(join(home, "Desktop"))).toMatchObject({
    root: join(home, "app"),
    cloudAllowed: false,
  });
  expect(admit(join(home, "app"))).not.toHaveProperty("cloudAllowed");
});

test("a renamed folder is found again, one that went elsewhere isn't", () => {
  const { home, admit } = places();
  const { root, identity } = admit(join(home, "app"));
  renameSync(root, join(home, "new"));
  mkdirSync(root);
  expect(findMovedMountRoot(root, identity)).toBe(join(home, "new"));
  renameSync(join(home, "new"), join(home, "Documents/new"));
  expect(findMovedMountRoot(root, identity)).toBeUndefined();
});
