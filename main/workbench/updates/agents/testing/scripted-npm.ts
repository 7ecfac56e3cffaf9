import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";

/** What the scripted npm does between taking the old package away and putting the new one in. */
export const npmTricks = {
  nothing: "",
  /** Never ends, and doesn't put back what it took apart. */
  hangs: "echo $$ > $prefix/hangs; sleep 60 & wait; exit 1",
  fails: 'echo "npm error code ENOTFOUND"; exit 1',
  /** Prints without end. */
  floods: "yes flood",
  /** Installs something else than it was told. */
  lies: "version=9.9.9",
};

/** A folder with a global installation of Codex 1.0.0 and an npm, for one test. */
export function installedByNpm(trick: keyof typeof npmTricks = "nothing") {
  const home = mkdtempSync(join(tmpdir(), "zundra-npm-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 9 }));
  const prefix = join(home, "prefix");
  mkdirSync(join(prefix, "bin"), { recursive: true });
  const npm = join(prefix, "bin", "npm");
  const codex = join(prefix, "bin", "codex");
  writeFileSync(
    npm,
    `#!/bin/sh
prefix=${prefix}
echo "$@" >> $prefix/orders
version=\${5##*@}
root=$prefix/lib/node_modules/@openai
mkdir -p $root
[ -e $root/codex ] && mv $root/codex $root/.codex-AbCd1234 && mv $prefix/bin/codex $prefix/bin/.codex-AbCd1234
[ -e $prefix/tricky ] && { rm $prefix/tricky; ${npmTricks[trick] || ":"}; }
mkdir -p $root/codex/bin
echo '{"name": "@openai/codex"}' > $root/codex/package.json
printf '#!/bin/sh\\necho codex-cli %s\\n' $version > $root/codex/bin/codex.js
chmod +x $root/codex/bin/codex.js
ln -s ../lib/node_modules/@openai/codex/bin/codex.js $prefix/bin/codex
rm -rf $root/.codex-* $prefix/bin/.codex-*
`,
  );
  chmodSync(npm, 0o755);
  return {
    home,
    prefix,
    codex,
    npm,
    isHanging: () => existsSync(join(prefix, "hangs")),
    /** Ends a hanging npm as a power cut does. */
    kill: () => process.kill(-Number(readFileSync(join(prefix, "hangs"), "utf8")), "SIGKILL"),
    /** What npm was told, in order. */
    orders: () => {
      const file = join(prefix, "orders");
      return existsSync(file) ? readFileSync(file, "utf8").trim().split("\n") : [];
    },
    setTrick: () => writeFileSync(join(prefix, "tricky"), ""),
  };
}
