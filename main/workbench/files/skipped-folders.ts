/** Folders that hold what others made or what was built: nobody looks there for work of the user's. */
export const skippedFolders: ReadonlySet<string> = new Set([
  ".git",
  "node_modules",
  "dist",
  "out",
  "build",
  ".next",
  ".turbo",
  "coverage",
  "__pycache__",
  ".venv",
  "venv",
  "target",
  "renderer-dist",
]);
