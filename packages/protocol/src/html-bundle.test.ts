import { expect, test } from "vitest";
import { workTime } from "../../../tests/work-time.ts";
import { bundleHtmlPreview } from "./html-bundle.ts";
import type { FilePreview } from "./records/files.ts";

const picture = "data:image/png;base64,AAAA";

function preview(path: string, content: string, size = content.length): FilePreview {
  const name = path.slice(path.lastIndexOf("/") + 1);
  const ext = name.slice(name.lastIndexOf("."));
  const file = { path, name, ext, size };
  return ext === ".png"
    ? { kind: "image", ...file, dataUrl: picture }
    : { kind: "text", ...file, content, truncated: false };
}

/** What is shown of `site/page.html`, which has these files beside it. */
async function shown(html: string, files: Record<string, string> = {}, sizes = new Map()) {
  const read = async (path: string) => {
    const content = files[path.replace("site/", "")];
    if (content === undefined) throw new Error("There is no such file.");
    return preview(path, content, sizes.get(path.replace("site/", "")));
  };
  const page = await bundleHtmlPreview(preview("site/page.html", html), read);
  return page.previewContent;
}

interface Case {
  what: string;
  html: string;
  files: Record<string, string>;
  expected: string | undefined;
}

test.each<Case>([
  {
    what: "a style sheet with what it imports and its pictures",
    html: `<!doctype html><link href='css/a.css' rel=stylesheet media="print"><p>`,
    files: {
      "css/a.css": `@import "a.css"; @import url('b.css') screen; a { background: url(../c.png) }`,
      "css/b.css": `b { background: url(none.png) } @import url(d.css); /* </style> */`,
      "c.png": "",
    },
    expected: `<!doctype html><style media="print"> @media screen{b { background: url(none.png) } @import url(d.css); /* <\\/style> */} a { background: url("${picture}") }</style><p>`,
  },
  {
    what: "a picture, but none that is commented out or only spoken of",
    html: `<img alt=x src="c.png?v=1"><!-- <img src="c.png"> --><script>"<img src='c.png'>"</script>`,
    files: { "c.png": "" },
    expected: `<img alt=x src="${picture}"><!-- <img src="c.png"> --><script>"<img src='c.png'>"</script>`,
  },
  {
    what: "scripts, of which one that waits for the page goes on waiting",
    html: `<script src="a.js"></script><script defer src="a.js" integrity="sha256-x"></script>`,
    files: { "a.js": `say("</script>")` },
    expected: `<script >say("<\\/script>")</script><script defer src="data:text/javascript;charset=utf-8,say(%22%3C%2Fscript%3E%22)"></script>`,
  },
  {
    what: "nothing from elsewhere, and nothing that isn't there",
    html: `<link rel="stylesheet" href="https://example.org/a.css"><img src="${picture}"><img src="//a/c.png"><script src="none.js"></script>`,
    files: { "c.png": "" },
    expected: undefined,
  },
])("a page takes in $what", async ({ html, files, expected }) => {
  expect(await shown(html, files)).toBe(expected);
});

test("modules find each other by names of their own, also in a circle", async () => {
  const text = await shown(
    `<!doctype html><script type="module" src="a.js"></script><script type="module">import "./lib/b.js"; import("./a.js")</script>`,
    {
      "a.js": `import { b } from "./lib/b.js"; export const a = 1;`,
      "lib/b.js": `import { a } from "../a.js"; export * from "./none.js"; fetch("data.json")`,
      "data.json": `{"text":"</script>"}`,
    },
  );
  const [, boot = "", rest] =
    /^<!doctype html><script>([^]*?)<\/script>([^]*)$/.exec(text ?? "") ?? [];
  expect(rest).toBe(
    `<script type="module" >import "zundra-bundle:0";</script><script type="module">import "zundra-bundle:1"; import("zundra-bundle:0")</script>`,
  );
  expect(boot).toContain(`import { b } from \\"zundra-bundle:1\\"`);
  expect(boot).toContain(`import { a } from \\"zundra-bundle:0\\"; export * from \\"./none.js\\"`);
  expect(boot).toContain(`["site/data.json","{\\"text\\":\\"\\u003c/script>\\"}"]`);
});

test("large pictures and what comes after many bytes stay outside", async () => {
  const MiB = 1024 * 1024;
  const files = { "a.png": "", "b.css": "b", "c.css": "c", "d.css": "d" };
  const sizes = new Map([
    ["a.png", 5 * MiB],
    ["b.css", 6 * MiB],
    ["c.css", 3 * MiB],
  ]);
  expect(await shown(`<img src="a.png">`, files, sizes)).toBeUndefined();
  const links = ["b", "c", "d"].map((name) => `<link rel="stylesheet" href="${name}.css">`);
  expect(await shown(links.join(""), files, sizes)).toBe(`<style>b</style>${links[1]}${links[2]}`);
});

test("a page made to be slow isn't", async () => {
  const parts = [
    "<script",
    "<!--",
    "<link rel=stylesheet href=a ",
    "@import '",
    "import(",
    "<style>",
  ];
  const start = workTime();
  for (const part of parts) {
    const many = part.repeat(50_000);
    await shown(many, {});
    await shown(`<link rel="stylesheet" href="a.css"><script src="a.css"></script>`, {
      "a.css": many,
    });
  }
  expect(workTime() - start).toBeLessThan(3000);
});
