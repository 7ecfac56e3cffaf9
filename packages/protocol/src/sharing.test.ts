import { expect, it } from "vitest";
import { workTime } from "../../../tests/work-time.ts";
import {
  collectShareArtifactReferences,
  hasShareSecret,
  privatePlaces,
  publicShareItems,
  publicShareText,
  shareAssetMime,
  stripPrivateSharePaths,
} from "./sharing.ts";

const places = privatePlaces({
  folders: ["/projects/Old Mill/station"],
  home: "/home/ada",
  account: "lovelace",
});

it.each([
  ["Look at /home/ada/Divorce papers/letter.txt, please", "Look at letter.txt, please"],
  ["see `/tmp/a.md:12` and /var/b.md.", "see `a.md:12` and b.md."],
  ["In file:///home/ada/x%20y.md or sandbox:/home/ada/z.md", "In x%20y.md or sandbox:z.md"],
  ["/home/ada is home, also /Users/ada/ and C:\\Users\\ada", "~ is home, also ~ and ~"],
  [String.raw`C:\Users\Ada Lovelace\Taxes 2026\a.xlsx`, "a.xlsx"],
  [
    String.raw`{"path":"C:\\Users\\ada\\a.txt"} \\server\share\deep\b.txt`,
    '{"path":"a.txt"} b.txt',
  ],
  ["gcc -I/home/ada/include PATH=/opt/a:/home/ada/bin", "gcc -Iinclude PATH=a:bin"],
  ["/projects/Old Mill/station/src/a.ts in /projects/Old Mill/station", "a.ts in station"],
  ["/projects/other/b.ts; ~/.config/app/c.toml; $HOME/papers/d.md", "b.ts; c.toml; d.md"],
  ["/nas/family/tax.pdf, /System/Volumes/Data/Users/ada/x.md", "tax.pdf, x.md"],
  [String.raw`%USERPROFILE%\papers\a.md`, "a.md"],
  ["文件在/home/ada/報告/二月.txt 里", "文件在二月.txt 里"],
  ["/home/ada/Ada's things/x.md", "x.md"],
  ["/home/ada/1. Taxes 2026/a.md, /home/ada/St. Mary hospital/b.md", "a.md, b.md"],
  ["http://localhost:5173/@fs/home/ada/papers/a.ts", "http://localhost:5173/@fs/a.ts"],
  [
    "vscode://file/home/ada/papers/a.ts ?f=%2Fhome%2Fada%2Fa%2Fb.md",
    "vscode://file/a.ts ?f=%2Fb.md",
  ],
  [String.raw`"a\n/home/ada/papers/b.md" \/home\/ada\/papers\/c.md`, String.raw`"a\nb.md" c.md`],
  ["see -home-ada-papers, or ../../home/ada/papers/x.md", "see ~, or ../../x.md"],
  [
    "ada@laptop:~$ ls -l\n-rw-r--r-- 1 ada ada 5 a\nuid=1000(lovelace)",
    "user@laptop:~$ ls -l\n-rw-r--r-- 1 user user 5 a\nuid=1000(user)",
  ],
  ["Ask ada@laptop. Or ada@example.org", "Ask user@laptop. Or ada@example.org"],
  [
    "eve@far.example:/srv/shop# ls; git@far.example:shop",
    "user@far.example:shop# ls; git@far.example:shop",
  ],
])("a path leaves its last name: %s", (text, shown) => {
  expect(stripPrivateSharePaths(text, places)).toBe(shown);
});

it.each([
  "https://example.org/home/eve/page and/or http://localhost:80/tmp/x",
  "GET /api/users/1, src/home/a.ts, ./tmp/b, 1/2, #!/usr/bin/env node",
  "A regular /home or /tmp",
])("other texts stay: %s", (text) => {
  expect(stripPrivateSharePaths(text, places)).toBe(text);
});

it("a folder of the user's whole name is covered to its end", () => {
  const here = privatePlaces({ home: String.raw`C:\Users\Ada Lovelace` });
  const text = String.raw`In C:\Users\Ada Lovelace, C:/Users/Ada Lovelace/b/c.md, /c/Users/Ada%20Lovelace/d.md`;
  expect(stripPrivateSharePaths(text, here)).toBe("In ~, c.md, d.md");
});

it("code and pages work as before", () => {
  const inCode = privatePlaces({ home: "/home/ada", inCode: true });
  const code =
    'src="/media/a.png" href="/home/about" x.replace(/root/g, {t:/\\d/}) /etc/hosts "~/kit/a"';
  expect(stripPrivateSharePaths(code, inCode)).toBe(code);
  const paths = "/home/ada/a/b.md /Users/eve/c/d.md C:\\Users\\ada\\e.md";
  expect(stripPrivateSharePaths(paths, inCode)).toBe("b.md d.md e.md");
});

const key = "AIzaSyD-1234567890abcdefghijklmnopqrs";
it.each([
  [`The key is ${key}.`, "The key is [redacted]."],
  [
    "-----BEGIN RSA PRIVATE KEY-----\nMIIE\nabc=\n-----END RSA PRIVATE KEY-----\nok",
    "[redacted]\nok",
  ],
  ["-----BEGIN PRIVATE KEY-----\nMIIEvQIBADANBgkqhkiG9w0B\nthe rest", "[redacted]\nthe rest"],
  ["postgres://ada:harbour@db.example/x", "postgres://ada:[redacted]@db.example/x"],
  ['"api_key": "harbour-1843"', '"api_key": "[redacted]"'],
  ["Authorization: Bearer abcdefghijklmnopqrst", "Authorization: Bearer [redacted]"],
])("a secret is covered to its end: %s", (text, shown) => {
  expect(hasShareSecret(text)).toBe(true);
  expect(publicShareText(text)).toBe(shown);
});

const random = "x4Kq9ZrT2mWv7Lp3Ns8Bd5Hf1Jc6Gy0Aa4Ee9Uu2Ii7Oo3";
it.each([
  "glpat-",
  "hf_",
  "npm_",
  "ya29.",
  "GOCSPX-",
  "rk_live_",
  "SG.",
  "https://hooks.slack.com/services/",
  "123456789:AA",
  "AccountKey=",
  "Cookie: session=",
  "https://example.org/?X-Amz-Signature=",
  "Authorization: Basic ",
  String.raw`{\"api_key\": \"`,
])("%s begins a secret", (beginning) => {
  expect(publicShareText(`See ${beginning}${random}`)).not.toContain(random.slice(-20));
});

it.each([
  "DB_PASSWORD=correcthorse",
  "Passwort: hafen-1843",
  'password = "Blue harbour 12"',
  "My password is harbour-1843",
  "密码：harbour1843",
  "curl -u ada:harbour https://example.org",
  "host=db user=ada password=harbour dbname=x",
  "mysql -u ada -pharbour shop",
  "mysqldump --password='harbour' shop",
  "db:\n  password: harbour # mine\n  port: 1",
  "secrets:\n  db: harbour",
  "token: |\n  harbour",
  "Authorization: ApiKey harbour1843",
  "pass\u00ADword=harbour",
  "seed phrase: 1. abandon 2. ability 3. able 4. about 5. above 6. absent 7. absorb 8. abstract 9. absurd 10. abuse 11. access 12. harbour",
])("a password is known by the words around it: %s", (text) => {
  expect(publicShareText(text)).not.toMatch(/horse|hafen|harbour/);
});

it.each([
  "password: string; token = getToken(); token: tokens[2:-1]; max_tokens: 4096. Use a Bearer token.",
  "secret = crypto.randomBytes(32); apiKey = process.env.API_KEY2; token: ${{ secrets.TOKEN }}",
  String.raw`Pairs such as KEY=value, one a line: API_KEY=...\nLOG_LEVEL=info`,
  "key-value-store-with-3-replicas, sha512-Zm9v, 550e8400-e29b-41d4-a716-446655440000",
  "The password must have 8 characters; http://localhost:3000?mail=ada@example.org",
  "const password=form.password; connect(user=user, password=password); password=<yours> --password=VALUE",
  "docker run mysql -p3306:3306; mysql -u root -p; bypass=cache; Authorization: required",
  "password: string\npassword: SecretStr\nsecrets:\n  token: ${{ secrets.TOKEN }}\n  db:\n    file: ./db.txt",
  "Recovery phrase: never share these words with anyone, since they could take all that you have in there",
  "می\u200Cخواهم 👩🏽\u200D🚀",
])("words about secrets are none: %s", (text) => {
  expect(hasShareSecret(text)).toBe(false);
});

it("long texts take no long time, whatever they hold", () => {
  const began = workTime();
  for (const part of [
    "token=",
    "/home/",
    "](",
    "a b ",
    "/home/a b",
    "-----BEGIN PRIVATE KEY ",
    "curl -u ",
    "\\",
    "/",
    "C:\\a ",
    "://a:",
    "secrets:\n ",
    "seed phrase: abandon ",
    "mysql -p",
  ]) {
    publicShareText(part.repeat(400_000 / part.length), places);
  }
  expect(workTime() - began).toBeLessThan(5000);
});

it("only what was said and what is shared becomes public", () => {
  const items = [
    {
      id: "said",
      type: "userMessage",
      text: "Instructions for the engine",
      displayText: "Draw it",
      attachments: [
        { id: "a", name: "plan.md", path: "/chats/a-plan.md", kind: "file" as const, size: 1 },
        { id: "b", name: "diary.md", path: "/chats/b-diary.md", kind: "file" as const, size: 1 },
      ],
    },
    {
      id: "ran",
      type: "commandExecution",
      command: "cat diary.md",
      aggregatedOutput: "Dear diary",
    },
    { id: "drew", type: "generatedImage", path: "/home/ada/x.png" },
    {
      id: "answer",
      type: "agentMessage",
      text: "[Here](sandbox:/home/ada/x.png), [there](/home/ada/y.md)",
    },
  ];
  const addresses = new Map([
    ["/chats/a-plan.md", "/share-assets/1/plan.md"],
    ["item:drew", "/share-assets/2/x.png"],
    ["/home/ada/x.png", "/share-assets/2/x.png"],
  ]);
  expect(publicShareItems(items, addresses, stripPrivateSharePaths)).toEqual([
    {
      id: "said",
      type: "userMessage",
      text: "Draw it",
      attachments: [{ name: "plan.md", path: "/share-assets/1/plan.md" }],
    },
    { id: "drew", type: "generatedImage", path: "/share-assets/2/x.png" },
    { id: "answer", type: "agentMessage", text: "[Here](/share-assets/2/x.png), [there](y.md)" },
  ]);
});

it("files are found where agents hand them over, not where they read", () => {
  const changes = [
    { path: "made.md", kind: "add" },
    { path: "gone.md", kind: { type: "delete" } },
  ];
  const items = [
    { id: "1", type: "fileChange", changes },
    {
      id: "2",
      type: "fileChange",
      status: "declined",
      changes: [{ path: "kept.md", kind: "add" }],
    },
    {
      id: "3",
      type: "mcpToolCall",
      tool: "read_file",
      result: { structuredContent: { path: "read.md" } },
    },
    { id: "4", type: "dynamicToolCall", mediaResult: { audioPath: "said.wav" } },
    {
      id: "5",
      type: "agentMessage",
      text: "[a](a.md) [w](https://example.org/b.md) ![c](C:/c.png)",
    },
  ];
  const found = collectShareArtifactReferences(items, (path) => path !== "a.md");
  expect(found.map(({ path }) => path)).toEqual(["made.md", "said.wav", "C:/c.png"]);
  expect(["a.HTML", "b.tar.gz", "c.svg", "d"].map(shareAssetMime)).toEqual([
    "text/html",
    "application/octet-stream",
    "image/svg+xml",
    "application/octet-stream",
  ]);
});
