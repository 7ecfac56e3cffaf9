import { t } from "@zundra/localization/strings";
import { pathBaseName } from "@zundra/protocol/paths";
import { useContext, useState } from "react";
import type { ReactNode } from "react";
import { artifactTitleForPath, isSlideDeckPath } from "../../facts/artifacts/artifact-titles.ts";
import { previewKindForPath } from "../../facts/artifacts/canvas-items.ts";
import { deckTitle, isDeckFileName } from "../../facts/artifacts/slide-decks.ts";
import type { LinkToken } from "../../facts/markdown/tokens.ts";
import { withVisibleMarks } from "../../facts/visible-marks.ts";
import { FileIcon } from "../../kit/icons/file-icon.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import type { WorkspaceController } from "../../store/workspace-controller.ts";
import { ImageLightbox } from "../images/image-lightbox.tsx";
import { tokensPlainText } from "../markdown/plain-text.ts";
import { ProseContext } from "../markdown/prose.ts";
import { chatPathLabel, knownFolderOf } from "./chat-folders.ts";
import { isReversed } from "./false-label.ts";
import { fileReferenceLabel } from "./file-reference.ts";
import type { FileReference } from "./file-reference.ts";
import { LinkElement } from "./link-element.tsx";

interface FileChipProps {
  token: LinkToken;
  file: FileReference;
  label: ReactNode;
}

/** Whether the words of a link only repeat where it leads. */
function saysOnlyPath(token: LinkToken, { path }: FileReference): boolean {
  const text = token.text.trim().replace(/^`(.*)`$/, "$1");
  return [token.href, path, `file://${path}`, pathBaseName(path)].includes(text);
}

/** What the chat calls a file, when it has given it a title. */
function titleOf(store: WorkspaceController, chatId: string, path: string): string | undefined {
  const { chat } = store.getSnapshot();
  return chat?.id === chatId ? artifactTitleForPath(chat, path) : undefined;
}

/** Whether the file is a page that is a presentation. */
function isDeck(store: WorkspaceController, chatId: string, path: string): boolean {
  const { chat } = store.getSnapshot();
  return chat?.id === chatId ? isSlideDeckPath(chat, path) : isDeckFileName(path);
}

/** A file, folder or project of this computer, in a text. */
export function FileChip({ token, file, label }: FileChipProps) {
  const { chatId, folders, open } = useContext(ProseContext);
  const [isShown, setShown] = useState(false);
  const { store } = useWorkspace();
  const { path } = file;
  const pathLabel = withVisibleMarks(chatPathLabel(folders, path));
  const folder = file.lines ? undefined : knownFolderOf(folders, chatId, path)?.kind;
  const follow = () => open(token.href);
  const isPlain = saysOnlyPath(token, file) || isReversed(tokensPlainText([token]));

  if (folder) {
    return (
      <LinkElement
        className={`markdown-file-link is-${folder}`}
        tooltip={pathLabel || path}
        onOpen={follow}
      >
        <Icon name="folder" />
        <bdi>{isPlain ? pathLabel || t("scope.menuTitle") : label}</bdi>
      </LinkElement>
    );
  }
  if (file.lines) {
    return (
      <LinkElement
        className="markdown-file-line-link"
        tooltip={fileReferenceLabel(file)}
        onOpen={follow}
      >
        <bdi>{isPlain ? pathLabel : label}</bdi>
      </LinkElement>
    );
  }

  const name = pathBaseName(path);
  const given = previewKindForPath(/\.([^.]+)$/.exec(name)?.[1] ?? "");
  const isPage = given === "html" && isDeck(store, chatId, path);
  const kind = isPage ? "slides" : given;
  const title = isPlain ? titleOf(store, chatId, path) : undefined;
  // Of a presentation nobody wants to read how its page's file is spelled.
  const ownLabel = withVisibleMarks(isPage ? deckTitle(title ?? "", name) : title || name);
  return (
    <>
      <LinkElement
        className={`markdown-file-link is-${isPage ? "pptx" : kind}`}
        tooltip={path || token.title || name}
        onOpen={kind === "image" ? () => setShown(true) : follow}
      >
        <FileIcon filePath={path} kind={kind} />
        <bdi>{isPlain ? ownLabel : label}</bdi>
      </LinkElement>
      {isShown && (
        <ImageLightbox
          kind="image"
          title={name}
          alt={name}
          chatId={chatId}
          source={path}
          filePath={path}
          onClose={() => setShown(false)}
        />
      )}
    </>
  );
}
