import { lstatSync, readdirSync, realpathSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { basename, dirname, isAbsolute, join, posix, win32 } from "node:path";
import { appSupport } from "@zundra/gateway/home";
import { programFolder } from "@zundra/system/program-folder";
import { isInside, isWithin } from "../files/inside.ts";
import { BridgeError, type MountGrant } from "./context.ts";
import { folderIdentity, isDataless, lastingIdentity } from "./worker/entry-status.ts";

const onWindows = process.platform === "win32";

/** Comparisons of paths as a system makes them. */
function placesOf(path: string, home: string, windows: boolean) {
  const rules = windows ? win32 : posix;
  const key = (value: string) => {
    const normal = rules.normalize(value);
    const bare = normal.length > 1 && normal.endsWith(rules.sep) ? normal.slice(0, -1) : normal;
    return windows ? bare.toLowerCase() : bare;
  };
  const own = key(path);
  const volume = rules.parse(path).root;
  const isAt = (folder: string) => own === key(folder);
  return {
    isAt,
    isIn: (folder: string) => isAt(folder) || own.startsWith(key(folder) + rules.sep),
    atHome: (...names: string[]) => rules.join(home, ...names),
    onVolume: (name: string) => rules.join(volume, name),
    volume,
  };
}

const keyFolders = [".ssh", ".aws", ".gnupg", ".codex", ".claude", ".zundra"];
const windowsFolders = ["Windows", "Program Files", "Program Files (x86)"];
const systemFolders = (
  "/System /Library /Applications /etc /private/etc " +
  "/bin /boot /dev /lib /lib64 /proc /sbin /sys /usr"
).split(" ");
/** What everybody keeps their own things in: too much of them to store it elsewhere. */
const personalFolders = ["Desktop", "Downloads", "Documents", "Movies", "Pictures"];

/** "managed": a cloud drive looks after it. "local-only": never to be stored in the cloud. */
export type MountAdmission = "managed" | "forbidden" | "local-only" | "project";

export function mountAdmission(
  path: string,
  home = homedir(),
  windows = onWindows,
): MountAdmission {
  const { isAt, isIn, atHome, onVolume, volume } = placesOf(path, home, windows);
  const drives = ["CloudStorage", "Mobile Documents"].map((name) => atHome("Library", name));
  if (drives.some(isIn)) return "managed";
  if (isAt(home) || isAt(volume)) return "forbidden";
  const system = windows ? windowsFolders.map(onVolume) : [...systemFolders, atHome("Library")];
  if ([...keyFolders.map((name) => atHome(name)), ...system].some(isIn)) return "forbidden";
  return personalFolders.some((name) => isAt(atHome(name))) ? "local-only" : "project";
}

const sharedFolders =
  "/tmp /private/tmp /var/tmp /private/var/tmp /System /Library /Users /private /var /etc".split(
    " ",
  );

/** Folders that many programs share may only be read. */
export function mountPolicy(
  path: string,
  home: string,
  temporary: string,
  windows = onWindows,
): "bridge-only" | "sparse" {
  const { isAt, atHome, onVolume, volume } = placesOf(path, home, windows);
  const own = ["Desktop", "Documents", "Downloads", "Library"].map((name) => atHome(name));
  const system = windows ? ["Windows", "Program Files", "Users"].map(onVolume) : sharedFolders;
  return [volume, home, temporary, ...own, ...system].some(isAt) ? "bridge-only" : "sparse";
}

export interface AdmissionPlaces {
  home?: string;
  temporary?: string;
  /** Where the program keeps keys and sessions, and where it is itself: what is changed there runs at its next start. */
  own?: readonly string[];
}

/**
 * Whether a folder that the user has chosen may be reached from elsewhere, and how far. Fails with "scope" for
 * what is no folder, and with "protected_directory".
 */
export function authorizeMount(path: string, places: AdmissionPlaces = {}): MountGrant {
  if (!isAbsolute(path)) throw new BridgeError("scope");
  const root = realpathSync.native(path);
  const status = lstatSync(root);
  if (!status.isDirectory()) throw new BridgeError("scope");

  const home = realPathOf(places.home ?? homedir());
  const own = (places.own ?? [appSupport, programFolder]).map(realPathOf);
  // A link that lies in a protected folder says as much as one that leads there.
  const requested = join(realpathSync.native(dirname(path)), basename(path));
  const admissions = [root, requested].map((place) => mountAdmission(place, home));
  const isOurs = own.some((place) => isWithin(root, place) || isInside(place, root));
  if (admissions.includes("forbidden") || isInside(root, home) || isOurs) {
    throw new BridgeError("protected_directory");
  }
  return {
    root,
    identity: folderIdentity(root),
    policy: mountPolicy(root, home, realPathOf(places.temporary ?? tmpdir())),
    ...(admissions.includes("local-only") && { cloudAllowed: false }),
  };
}

function realPathOf(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return path;
  }
}

/** Whether a folder is where it was when it was opened. */
export function isInPlace({ root, identity }: Pick<MountGrant, "root" | "identity">): boolean {
  try {
    return realpathSync.native(root) === root && folderIdentity(root) === identity;
  } catch {
    return false;
  }
}

/** Whether a folder may be the one that was known by `identity`, also after its disk was away. */
export const isSameFolder = (identity: string, other: string): boolean =>
  lastingIdentity(identity).id === lastingIdentity(other).id;

/** Where a mounted folder is now that was renamed. One that went elsewhere isn't looked for. */
export function findMovedMountRoot(root: string, identity: string): string | undefined {
  const parent = dirname(root);
  try {
    const status = lstatSync(parent);
    if (!status.isDirectory() || isDataless(parent, status)) return undefined;
    return readdirSync(parent, { withFileTypes: true })
      .filter((entry) => entry.isDirectory())
      .map((entry) => join(parent, entry.name))
      .find(
        (path) =>
          isSameFolder(folderIdentity(path), identity) && realpathSync.native(path) === path,
      );
  } catch {
    return undefined;
  }
}
