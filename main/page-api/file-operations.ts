import { t } from "@zundra/localization/strings";
import type { FilePreview } from "@zundra/protocol/records/files";
import type { PublicWeb } from "@zundra/gateway/research/public-web";
import { UserError } from "@zundra/protocol/user-error";
import type { DesktopShell, ShellWindow } from "@zundra/shell/desktop-shell";
import { type FileAddress, FileAnswer } from "@zundra/shell/file-answer";
import { sendToWindowWhenReady, type OpenWindows } from "../open-windows.ts";
import type { ProgramLife } from "../program-life.ts";
import { largestAttachment } from "../workbench/files/attachments.ts";
import type { ChatFiles } from "../workbench/files/chat-files.ts";
import type { FileData, LocalPreview } from "../workbench/files/previews.ts";
import type { FindChat } from "../workbench/chat-place.ts";
import type { Handlers, HandlersOf } from "./handlers.ts";
import { withReadableImages } from "./pasted-images.ts";
import { isWebImage, readWebImage } from "./web-images.ts";
import type { WindowDrafts } from "./window-drafts.ts";
import { WindowQueries } from "./window-queries.ts";

export interface FileOperationsOptions {
  shell: Pick<DesktopShell, "clipboard" | "images" | "dialogs" | "system">;
  life: Pick<ProgramLife, "quitting">;
  windows: OpenWindows;
  files: ChatFiles;
  findChat: FindChat;
  /** Where pictures of the web come from. */
  web: PublicWeb;
  drafts: Pick<WindowDrafts, "attached">;
  /** A page that an agent made is shown, which windows do better that can hold pages of the web. */
  pageShown: () => void;
}

type FileChannel =
  | "chats:attach"
  | "chats:context-candidates"
  | "chats:context-reference"
  | "chats:image"
  | "chats:media"
  | "chats:open-page"
  | "chats:read-file"
  | "chats:read-html-preview-link"
  | "chats:reveal";

/** Whatever else the system would run or open stays closed. */
const isPage = (path: string) => /\.html?$/i.test(path);

const changed = "Attachment selection was cancelled because the account or application changed.";

/** What messages carry, and how pages show the files of a chat. */
export function fileOperations(
  options: FileOperationsOptions,
): Handlers<FileChannel> & HandlersOf<"chatDirectories"> {
  const { shell, life, windows, findChat, web } = options;
  const { attachments, references } = options.files;
  const mentions = new WindowQueries(windows);
  /** A draft that can't be saved now keeps nobody from attaching. */
  const isInDraft: WindowDrafts["attached"] = (...attached) => {
    try {
      return options.drafts.attached(...attached);
    } catch (error) {
      console.error("Attachments were not saved with their draft:", error);
      return false;
    }
  };
  /** A chat of the cloud has files beside its copy here, and without one, too. */
  async function filesOf<Answer>(
    name: string,
    read: (files: ChatFiles, chatId: string) => Promise<Answer>,
  ): Promise<Answer> {
    const { workbench, chatId } = await findChat(name);
    if (workbench.files === options.files) return read(options.files, chatId);
    try {
      return await read(workbench.files, chatId);
    } catch (error) {
      const found = await read(options.files, name).catch(() => undefined);
      if (found === undefined) throw error;
      return found;
    }
  }
  const placeOf = (name: string, path: string) =>
    filesOf(name, async ({ scope }, chatId) => {
      await scope.open(chatId);
      return scope.file(chatId, path);
    });
  /** Where the agent works, if the user has chosen it. */
  const folderOf = async (name: string) => {
    const { workbench, chatId } = await findChat(name);
    const chat = workbench.store.summary(chatId);
    return chat?.scope === "folder" ? chat.cwd : undefined;
  };
  const chooseFolder = async (window: Parameters<typeof shell.dialogs.chooseFiles>[0]) => {
    const chosen = await shell.dialogs.chooseFiles(window, { folders: true });
    return chosen?.[0];
  };

  return {
    async "chats:attach"(page, chatId, given) {
      const { window } = page;
      const items = given
        ? await withReadableImages(given, { ...shell, readBlob: blobReader(window.window) })
        : await shell.dialogs.chooseFiles(window.window, {
            title: t("dialog.attach"),
            several: true,
            firstFolder: await folderOf(chatId),
          });
      page.checkAccount(changed);
      if (life.quitting) throw new Error(changed);
      if (!items?.length) return [];
      const attached = await attachments.attach(chatId, items);
      if (!isInDraft(window, chatId, attached)) {
        sendToWindowWhenReady(window, "lifecycle:error", t("drafts.saveFailed"));
      }
      return attached;
    },
    "chats:context-candidates": ({ window }, query) =>
      mentions.run(window, (signal) => references.contextCandidates(query, signal)),
    "chats:context-reference": (_page, chatId, candidate, reference) =>
      references.contextReference(chatId, candidate, reference),
    "chats:image": async (_page, name, path, readId) =>
      isWebImage(path)
        ? addressOf(await readWebImage(web, path))
        : filesOf(name, async ({ previews }, chatId) =>
            addressOf(await previews.image(chatId, path, readId)),
          ),
    "chats:media": (_page, name, path) =>
      filesOf(name, async ({ previews }, chatId) =>
        addressOf(await previews.media(chatId, path), "blob"),
      ),
    "chats:read-file": (_page, name, path, how) =>
      filesOf(name, async ({ previews }, chatId) => {
        const preview = await previews.readFilePreview(chatId, path, how ?? {});
        if (isPage(preview.path)) options.pageShown();
        return asPreview(preview);
      }),
    "chats:read-html-preview-link": (_page, name, sourcePath, link) =>
      filesOf(name, async ({ previews }, chatId) => {
        const preview = await previews.readHtmlPreviewLink(chatId, sourcePath, link);
        return { ...asPreview(preview), fragment: preview.fragment };
      }),
    async "chats:open-page"(_page, name, path) {
      const file = await placeOf(name, path);
      if (!isPage(file)) throw new UserError("error.invalidPath");
      const problem = await shell.system.openPath(file);
      if (problem) throw new Error(problem);
    },
    async "chats:reveal"(_page, name, path) {
      shell.system.revealFile(await placeOf(name, path));
      return true as const;
    },
    async "chat-directories:add"(page, name, given) {
      const folder = given ?? (await chooseFolder(page.window.window));
      page.checkAccount();
      const { workbench, chatId } = await findChat(name);
      return folder ? workbench.chats.addDirectory(chatId, folder) : workbench.store.open(chatId);
    },
    async "chat-directories:remove"(_page, name, folder) {
      const { workbench, chatId } = await findChat(name);
      return workbench.chats.removeDirectory(chatId, folder);
    },
  };
}

const blobReader =
  ({ contents }: ShellWindow) =>
  (address: string) =>
    contents.readBlob(address, largestAttachment).catch((cause: unknown) => {
      throw new UserError("error.attachmentTooLarge", {}, { cause });
    });

/** The page's end of the line writes the address, which to the page is a text like any other. */
const addressOf = ({ bytes, type }: FileData, address?: FileAddress) =>
  new FileAnswer(bytes, type, address) as unknown as string;

function asPreview({ data, ...preview }: LocalPreview): FilePreview {
  return { ...preview, ...(data && { dataUrl: addressOf(data) }) } as FilePreview;
}
