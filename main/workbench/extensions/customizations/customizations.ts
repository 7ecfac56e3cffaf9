import { lstatSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Customization } from "@zundra/protocol/records/extensions";
import { readCheckedFile } from "@zundra/system/read-file";
import { replaceFile } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import { checkCustomization, isMainAgent } from "./customization-text.ts";
import { writeToHome } from "./engine-home.ts";

type Kind = Customization["kind"];
const kinds: readonly Kind[] = ["agents", "rules", "hooks"];
const largestFile = 512 * 1024;

const statusOf = (path: string) => lstatSync(path, { throwIfNoEntry: false });

/**
 * The agents, rules and hooks that the user has written for the program's own engine, which alone obeys them. They
 * are plain files, which other programs may change, too.
 */
export class ZundraCustomizations {
  readonly #root: string;

  constructor(root: string) {
    this.#root = root;
  }

  /** Agents first, then rules, then hooks; fails with what can't be read. */
  list(): Customization[] {
    return kinds.flatMap((kind) => {
      const folder = this.#folder(kind);
      const end = endOf(kind);
      if (!statusOf(folder)) return [];
      const names = readdirSync(folder)
        .filter((file) => file.endsWith(end))
        .map((file) => file.slice(0, -end.length))
        .filter(isName);
      return names.toSorted(byUnits).map((name) => this.#read(kind, name));
    });
  }

  /** Whether a chat can be led by an agent of that name. */
  primaryAgent(name: string): boolean {
    return this.list().some(
      (entry) => entry.kind === "agents" && entry.name === name && entry.mainAgent,
    );
  }

  /** Refuses when the text has changed since its `revision`. */
  save(entry: Customization): Customization {
    const { kind, name, content, revision } = entry;
    const path = this.path(kind, name);
    checkCustomization(entry);
    const before = textAt(path);
    if (revisionOf(before) !== (revision ?? undefined)) {
      throw new Error("This customization changed. Reload it before saving.");
    }
    mkdirSync(this.#folder(kind), { recursive: true, mode: 0o700 });
    replaceFile(path, content, {
      mode: (statusOf(path)?.mode ?? 0o600) & 0o777,
      beforeReplace: () => {
        if (textAt(path) !== before) throw new Error("This customization changed while saving.");
      },
    });
    return this.#read(kind, name);
  }

  remove(kind: Kind, name: string, revision?: string | null): void {
    const path = this.path(kind, name);
    const before = textAt(path);
    if (before === undefined || revisionOf(before) !== revision) {
      throw new Error("This customization changed. Reload it before deleting.");
    }
    rmSync(path);
  }

  /** Brings all of them into a home of the engine's. */
  async apply(home: string): Promise<void> {
    await writeToHome(home, this.list());
  }

  path(kind: Kind, name: string): string {
    if (!kinds.includes(kind) || !isName(name) || (kind === "hooks" && name !== "hooks")) {
      throw new Error("Invalid customization name.");
    }
    return join(this.#folder(kind), name + endOf(kind));
  }

  #read(kind: Kind, name: string): Customization {
    const content = textAt(this.path(kind, name)) ?? "";
    return {
      kind,
      name,
      content,
      revision: sha256(content),
      ...(kind === "agents" && { mainAgent: isMainAgent(content) }),
    };
  }

  #folder(kind: Kind): string {
    const folder = join(this.#root, kind);
    for (const path of [this.#root, folder]) {
      if (statusOf(path)?.isDirectory() === false) {
        throw new Error("The customization directory was redirected.");
      }
    }
    return folder;
  }
}

const endOf = (kind: Kind) => (kind === "hooks" ? ".json" : ".md");
const isName = (name: unknown) => typeof name === "string" && /^[A-Za-z0-9][\w-]{0,79}$/.test(name);
const byUnits = (a: string, b: string) => (a < b ? -1 : 1);
const revisionOf = (text: string | undefined) => (text === undefined ? undefined : sha256(text));

function textAt(path: string): string | undefined {
  if (!statusOf(path)) return undefined;
  try {
    return readCheckedFile(path, { maximumBytes: largestFile, singleLink: true }).bytes.toString();
  } catch (error) {
    throw new Error("The customization file is unavailable or too large.", { cause: error });
  }
}
