import type { Translate } from "@zundra/localization/strings";
import { isAbsolutePath } from "@zundra/protocol/paths";
import type { IconName } from "../facts/icons/icon-drawings.ts";
import { isAttachmentReference } from "../facts/paths/file-references.ts";
import { revealLabel } from "../facts/paths/reveal-label.ts";

type Optional<Value> = Value | null | undefined;

interface RevealChat {
  id: string;
  cwd?: Optional<string>;
  projectId?: Optional<string>;
  storageMode?: Optional<string>;
}

interface RevealProject {
  id: string;
  storageMode?: Optional<string>;
  available?: Optional<boolean>;
}

/** What of the workspace tells where a chat's files are. */
export interface RevealSnapshot {
  chat?: Optional<RevealChat>;
  chats?: Optional<readonly RevealChat[]>;
  projects?: Optional<readonly RevealProject[]>;
  identity?: Optional<{ status?: Optional<string> }>;
}

/** The marks of the page's document that tell in what it runs. */
type PageMarks = Readonly<Record<string, string | undefined>>;

const isRemote = (storageMode: Optional<string>) =>
  storageMode === "cloud" || storageMode === "git";

/** Whether the system's file browser can show a file of a chat. */
export function canRevealPath(
  snapshot: RevealSnapshot,
  chatId: string,
  path: string,
  page: PageMarks = document.documentElement.dataset,
): boolean {
  const isElsewhere = page.client === "web" || page.shell === "mobile";
  const isCopy = isAttachmentReference(path) || path.startsWith("/tmp/zundra-cloud-lease-");
  if (!path || isElsewhere || isCopy) return false;
  return isAbsolutePath(path) || worksHere(snapshot, chatId);
}

/** Whether a chat works in a folder of this computer. */
export function worksHere(snapshot: RevealSnapshot, chatId: string): boolean {
  const chats = [snapshot.chat, ...(snapshot.chats ?? [])];
  const chat = chats.find((candidate) => candidate?.id === chatId);
  if (!chat) return true;
  const project = snapshot.projects?.find(({ id }) => id === chat.projectId);
  const isOffline = project?.storageMode === "local" && project.available === false;
  const isInCloud =
    isRemote(chat.storageMode) ||
    isRemote(project?.storageMode) ||
    /^(?:cloud|git|browser):\/\//.test(chat.cwd ?? "");
  const isSignedIn = snapshot.identity?.status === "signed-in";
  return !isOffline && !isInCloud && (!isSignedIn || isAbsolutePath(chat.cwd));
}

/** The button beside a file: shows it in its folder, or fetches it from where it is. */
export interface RevealAction {
  isLocal: boolean;
  icon: IconName;
  label: string;
}

export function revealOrDownloadAction(
  snapshot: RevealSnapshot,
  chatId: string,
  path: string,
  mediaKind: string,
  t: Translate,
  page?: PageMarks,
): RevealAction {
  if (canRevealPath(snapshot, chatId, path, page)) {
    return { isLocal: true, icon: "revealFile", label: revealLabel(t, page) };
  }
  const label = t(mediaKind === "image" ? "turn.downloadImage" : "canvas.download");
  return { isLocal: false, icon: "download", label };
}
