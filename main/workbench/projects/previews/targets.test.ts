import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, relative } from "node:path";
import { afterEach, expect, test } from "vitest";
import { htmlResourceReferences } from "./html-references.ts";
import { candidates, targetFor } from "./targets.ts";

const folders: string[] = [];
afterEach(() => {
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true });
});

function folderWith(files: Readonly<Record<string, string>>): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "zundra-targets-")));
  folders.push(folder);
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  return folder;
}

const page = '<script src="app.js?v=1"></script>';
const remote = '<script src="https://cdn.test/app.js"></script>';
const vite = '{"devDependencies":{"vite":"^8"}}';
const installed = {
  "node_modules/vite/package.json": '{"name":"vite"}',
  "node_modules/vite/dist/node/index.js": "",
};
const thirteen = Object.fromEntries([...Array(13).keys()].map((name) => [`${name}.html`, page]));

test.each([
  ["a page with a script", { "index.html": page, "app.js": "" }, "static", "index.html"],
  [
    "a script with a blank",
    { "index.htm": '<img src="a%20b.png">', "a b.png": "" },
    "static",
    "index.htm",
  ],
  [
    "the one page with a script",
    { "game.html": page, "app.js": "", "x.html": remote },
    "static",
    "game.html",
  ],
  ["two such pages", { "game.html": page, "app.js": "", "x.html": page }, undefined, ""],
  ["too many pages", { ...thirteen, "app.js": "" }, undefined, ""],
  [
    "a page alone, with a build beside it",
    { "index.html": remote, "dist/index.html": page, "dist/app.js": "" },
    undefined,
    "",
  ],
  ["a build alone", { "dist/index.html": page, "dist/app.js": "" }, "build", "dist/index.html"],
  ["Vite", { "index.html": remote, "package.json": vite, ...installed }, "vite", "index.html"],
  [
    "Vite that isn't installed",
    { "index.html": page, "app.js": "", "package.json": vite, "dist/index.html": "" },
    "vite",
    "index.html",
  ],
  ["a moved base", { "index.html": `<base href="/x/">${page}`, "app.js": "" }, undefined, ""],
  ["nothing", {}, undefined, ""],
])("%s", async (name, files, mode, entry) => {
  const root = folderWith(files);
  const target = await targetFor(root, root);
  expect(target && { mode: target.mode, entry: relative(root, target.entry) }).toEqual(
    mode && { mode, entry },
  );
  expect(Boolean(target?.viteModule)).toBe(name === "Vite");
});

test("Vite is found above the project, but not above the scope, nor through a link out of it", async () => {
  const scope = folderWith({ "app/index.html": "", "app/package.json": vite, ...installed });
  const app = join(scope, "app");
  expect(await targetFor(scope, app)).toMatchObject({
    viteModule: join(scope, "node_modules/vite/dist/node/index.js"),
  });
  const outside = { installedOutside: true };
  expect(await targetFor(app, app)).toMatchObject(outside);
  symlinkSync(join(scope, "node_modules"), join(app, "node_modules"));
  expect(await targetFor(app, app)).toMatchObject(outside);
});

test("only what a page really loads counts", async () => {
  const html = `<!DOCTYPE html><!-- <script src="comment.js"></script> -->
    <template><base href="/x"><img src="template.png"></template>
    <LINK HREF='a.css' href="second.css"><script type=module src=main.js></script>
    <script type="text/plain" src="plain.js"></script><script>"<img src=text.png>"</script>
    <noscript><img src="noscript.png"></noscript><img alt="<img src=quoted.png>" src="last.png">
    <style><img src="rest.png">`;
  const found = ["a.css", "main.js", "last.png"];
  expect(await htmlResourceReferences(html)).toEqual(found);
  const long = " ".repeat(8 * 1024 - html.indexOf("main.js") - 3);
  expect(await htmlResourceReferences(long + html)).toEqual(found);
});

test("folders around the given files and two levels down are looked at, the outer ones first", async () => {
  const scope = folderWith({
    "a/b/c/d/x.js": "",
    "e/f/g/x.js": "",
    ".hidden/x": "",
    "node_modules/p/x.js": "",
    "src/x.js": "",
  });
  const paths = ["a/b/c/d/x.js", join(scope, "node_modules/p/x.js"), "missing", 7, "\0", "/etc"];
  const found = await candidates(scope, paths);
  expect(found.map((folder) => relative(scope, folder))).toEqual([
    "",
    "a",
    "e",
    "a/b",
    "e/f",
    "a/b/c",
    "a/b/c/d",
  ]);
  const many = folderWith(Object.fromEntries([...Array(150).keys()].map((n) => [`${n}/x`, ""])));
  expect(await candidates(many, [])).toHaveLength(100);
});
