/** The languages that the highlighter knows, by its names for them. */
export const highlightedLanguages: ReadonlySet<string> = new Set(
  (
    "bash c cmake cpp csharp css dart diff dockerfile elixir glsl go graphql haskell ini java " +
    "javascript json kotlin latex less lua makefile markdown nginx objectivec perl php " +
    "php-template plaintext powershell protobuf python python-repl r ruby rust scala scss shell " +
    "sql swift typescript vbnet wasm xml yaml"
  ).split(" "),
);

const aliases = byName({
  javascript: "js jsx mjs cjs node",
  typescript: "ts tsx mts cts",
  python: "py py3 pyi python3",
  ruby: "rb",
  rust: "rs",
  kotlin: "kt kts",
  csharp: "cs c# dotnet",
  cpp: "c++ cc cxx hpp hh hxx",
  c: "h",
  objectivec: "m mm objc obj-c",
  go: "golang",
  bash: "sh zsh fish ksh",
  shell: "console terminal",
  powershell: "ps ps1 pwsh",
  dockerfile: "docker containerfile",
  makefile: "mk make",
  yaml: "yml",
  ini: "toml conf cfg env dotenv properties",
  json: "jsonc jsonl json5",
  xml: "html htm xhtml svg vue svelte astro plist rss atom xsl",
  markdown: "md mdx",
  latex: "tex",
  diff: "patch udiff",
  graphql: "gql",
  protobuf: "proto proto3",
  sql: "psql postgres postgresql mysql sqlite bigquery plsql tsql",
  haskell: "hs",
  elixir: "ex exs",
  glsl: "frag vert shader",
  vbnet: "vb",
  wasm: "wat",
});

const fileNames = byName({
  dockerfile: "dockerfile containerfile",
  makefile: "makefile gnumakefile",
  cmake: "cmakelists.txt",
  ruby: "gemfile rakefile podfile",
  bash: ".bashrc .zshrc .zprofile .profile",
  nginx: "nginx.conf",
});

const labels = byName({
  Python: "py python",
  TypeScript: "ts typescript",
  TSX: "tsx",
  JavaScript: "js javascript mjs cjs",
  JSX: "jsx",
  Bash: "sh bash",
  Zsh: "zsh",
  Shell: "shell console",
  PowerShell: "ps ps1 powershell",
  JSON: "json jsonc",
  "JSON Lines": "jsonl",
  CSV: "csv",
  TSV: "tsv",
  SQL: "sql",
  HTML: "html",
  XML: "xml",
  SVG: "svg",
  CSS: "css",
  SCSS: "scss",
  Less: "less",
  Rust: "rs rust",
  Go: "go golang",
  Java: "java",
  Kotlin: "kt kotlin",
  Swift: "swift",
  Dart: "dart",
  C: "c",
  "C++": "cpp c++",
  "Objective-C": "objc objectivec",
  "C#": "cs csharp",
  Ruby: "rb ruby",
  PHP: "php",
  R: "r",
  Lua: "lua",
  Perl: "perl",
  Scala: "scala",
  Elixir: "elixir ex",
  Haskell: "haskell hs",
  YAML: "yaml yml",
  TOML: "toml",
  INI: "ini",
  Markdown: "md markdown",
  MDX: "mdx",
  LaTeX: "latex tex",
  "Protocol Buffers": "proto protobuf",
  GLSL: "glsl",
  WebAssembly: "wasm",
  CMake: "cmake",
  Nginx: "nginx",
  Diff: "diff patch udiff",
  Dockerfile: "dockerfile docker",
  Makefile: "makefile",
  GraphQL: "graphql gql",
});

/** "a: b c" as a map from b and from c to a. */
function byName(table: Readonly<Record<string, string>>): ReadonlyMap<string, string> {
  return new Map(
    Object.entries(table).flatMap(([value, names]) =>
      names.split(" ").map((name) => [name, value] as const),
    ),
  );
}

const plainText = /^(?:te?xt|plain|plaintext|none|raw)$/;

/** The highlighter's name of a language, told by what follows a fence or by the name of a file. */
export function codeLanguageOf(hint: string | null | undefined): string | undefined {
  const name = (hint ?? "").trim().toLowerCase();
  if (name === "" || plainText.test(name)) return undefined;

  const file = name.split(/[/\\]/).at(-1) ?? "";
  return knownLanguage(name) ?? fileNames.get(file) ?? languageOfFamily(file) ?? byEnding(file);
}

const knownLanguage = (name: string) => (highlightedLanguages.has(name) ? name : aliases.get(name));

function languageOfFamily(file: string): string | undefined {
  if (file.startsWith("dockerfile.")) return "dockerfile";
  return file.startsWith(".env") ? "ini" : undefined;
}

const byEnding = (file: string) => knownLanguage(/^.+\.([^.]+)$/.exec(file)?.[1] ?? "");

/** A language as the head of a code block names it. */
export function codeLanguageLabel(language: string | null | undefined, fallback = ""): string {
  const given = (language ?? "").trim();
  return labels.get(given.toLowerCase()) ?? (given || fallback);
}
