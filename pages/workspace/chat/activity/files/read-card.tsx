import { pathBaseName } from "@zundra/protocol/paths";
import { pathOfItem } from "../../../facts/artifacts/artifact-paths.ts";
import {
  isImagePath,
  parsePathLineRange,
  shortenUuidName,
  systemStepFile,
  toolLineRange,
} from "../../../facts/paths/tool-paths.ts";
import type { LineRange } from "../../../facts/paths/tool-paths.ts";
import { resolveChatPath } from "../../../facts/paths/workspace-paths.ts";
import { FileIcon } from "../../../kit/icons/file-icon.tsx";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import type { CardCall } from "../card-call.ts";
import { DetailRow, PathText } from "../parts/detail-row.tsx";
import { FileText } from "../parts/file-text.tsx";
import { readResultRange } from "../read-range.ts";
import { stripReadFileHeader } from "../result-text.ts";
import { skillReadReference } from "../skill-read.ts";
import type { SkillReadReference } from "../skill-read.ts";
import { chatPathLabel } from "./chat-path-label.ts";

/** A file that was read: its name opens it as it was then. */
export function readCard(call: CardCall) {
  if (!call.target || (call.kind !== "read" && call.kind !== "viewImage")) return undefined;
  const skill = skillReadReference(call.item, call);
  return skill ? <SkillFileCard call={call} skill={skill} /> : <ReadCard call={call} />;
}

const openLabel = ({ t }: CardCall, ...names: string[]) =>
  [t("canvas.openInCanvas"), ...names].filter(Boolean).join(" · ");

function SkillFileCard({ call, skill }: { call: CardCall; skill: SkillReadReference }) {
  const { store } = useWorkspace();
  const { item, text, args, target, place } = call;
  const { name, relativePath, path, sourcePath } = skill;
  const open = () => {
    const lineRange = toolLineRange(args, target);
    void store.canvas.openCanvasFile(place.chatId, path, {
      title: `${name} / ${relativePath}`,
      history: "read",
      ...(text && { content: stripReadFileHeader(text) }),
      ...(lineRange && { lineRange }),
    });
  };
  return (
    <div className="detail-card" data-skill-read={item.id}>
      <DetailRow
        isHead
        icon="package"
        note={<PathText>{relativePath}</PathText>}
        label={openLabel(call, name)}
        tooltip={sourcePath && chatPathLabel(store, place, sourcePath).display}
        onOpen={open}
      >
        {name}
      </DetailRow>
    </div>
  );
}

const rangeText = ({ t }: CardCall, { start, end }: LineRange) =>
  end === undefined ? `L${start}` : t("activity.linesRange", { start, end });

/** Some readers get other lines than they wanted. */
const askedFor = ({ t }: CardCall, { start, end }: LineRange) =>
  t("activity.originalReadRequest", { start, end: end ?? "" });

const mentionsLines = /\b(?:lines?|L\d+)\b/i;

function ReadCard({ call }: { call: CardCall }) {
  const { store } = useWorkspace();
  const { t, item, target, summary, place } = call;
  const { chatId, cwd } = place;
  const isImage = isImagePath(target);
  const { path } = parsePathLineRange(target);
  const step = isImage ? undefined : systemStepFile(path);
  const label = chatPathLabel(store, place, target);
  const name = isImage
    ? shortenUuidName(label.short || pathBaseName(path))
    : step?.file || label.short || label.display || path;

  const { content, range, requested, recorded } = readResultRange(item, target);
  const text = isImage ? "" : (content ?? stripReadFileHeader(call.text));
  const isOpen = useWorkspaceValue(
    ({ canvasOpen, canvasItem }) =>
      canvasOpen &&
      canvasItem?.chatId === chatId &&
      pathOfItem(canvasItem) === resolveChatPath(path, cwd) &&
      (!canvasItem.imageReadId || canvasItem.imageReadId === item.id),
  );
  const open = () =>
    void store.canvas.openCanvasFile(chatId, target, {
      title: name,
      ...(isImage && { imageReadId: item.id }),
      ...(!isImage && recorded && { history: "read", content: text }),
      ...(range && { lineRange: range }),
    });

  const lines = range && rangeText(call, range);
  const isOther = recorded && requested && range && rangeText(call, requested) !== lines;
  const isTold = [name, label.display, path].includes(summary) || mentionsLines.test(summary);
  return (
    <div className="detail-card">
      <DetailRow
        isHead
        icon={<FileIcon filePath={path} />}
        note={[!isImage && !isTold && summary, recorded && t("activity.readSnapshotNote")]
          .filter(Boolean)
          .join(" · ")}
        figure={step ? t("activity.toolOutputStep", { step: step.step }) : lines}
        label={openLabel(call, name, lines ?? "")}
        tooltip={isOther ? `${label.display}\n${askedFor(call, requested)}` : label.display}
        isCurrent={isOpen}
        onOpen={open}
      >
        <PathText>{name}</PathText>
      </DetailRow>
      {text && <FileText text={text} label={name} path={path} firstLine={range?.start ?? 1} />}
    </div>
  );
}
