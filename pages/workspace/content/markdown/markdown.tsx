import {
  memo,
  useContext,
  useEffect,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { textDirection, tokenPlainText } from "../../kit/reading/reading-script.ts";
import { SourceRedirectsContext } from "../../kit/sources/use-resolved-source.ts";
import { useChatFolders } from "../links/chat-folders.ts";
import { useTranslation } from "../../store/language.tsx";
import { useLinkOpener } from "../use-link-opener.ts";
import { drawBlock } from "./blocks.tsx";
import { FootnotesSection } from "./footnotes-section.tsx";
import { keepGrowingText } from "./keep-growing-text.ts";
import { MessageMarker } from "./message-marks.ts";
import type { AnswerMedia, BlockMarks } from "./message-marks.ts";
import { parseMarkdown } from "../../facts/markdown/parse-markdown.ts";
import { ProseContext } from "./prose.ts";
import type { Prose } from "./prose.ts";
import type { MarkdownToken } from "../../facts/markdown/tokens.ts";
import "./markdown.css";

export type { AnswerMedia, MediaBlock } from "./message-marks.ts";

export interface MarkdownProps {
  text?: string | undefined;
  chatId?: string | undefined;
  media?: AnswerMedia | undefined;
  streaming?: boolean | undefined;
  /** Prose inside a tool's card: without players, numbers of sources and footnotes. */
  friendlyTools?: boolean | undefined;
  /** Links stay links; no players. */
  linksOnly?: boolean | undefined;
  /** Headings of the second degree that are shown small. */
  compactHeadings?: readonly string[] | undefined;
  /** Called when something in the text has changed its height by loading. */
  onImageLoad?: (() => void) | undefined;
}

const noHeadings: readonly string[] = [];

/** A function that stays the same and calls the newest one. */
function useLatest(callback: (() => void) | undefined): () => void {
  const latest = useRef(callback);
  useLayoutEffect(() => {
    latest.current = callback;
  });
  return useMemo(() => () => latest.current?.(), []);
}

/** What agents write. While a text grows, only its open end is read and drawn again. */
export const Markdown = memo(function Markdown(props: MarkdownProps) {
  const { text, media, streaming = false, chatId = "" } = props;
  const { friendlyTools = false, linksOnly = false, compactHeadings = noHeadings } = props;
  const redirects = useContext(SourceRedirectsContext);
  const scopeId = useId().replace(/[^\w-]/g, "") || "fn";
  const onImageLoad = useLatest(props.onImageLoad);
  const open = useLinkOpener(chatId);
  const folders = useChatFolders(chatId);
  // Whatever is drawn below speaks the same language, and is drawn again in the next one.
  const { locale } = useTranslation();
  const isPlain = linksOnly || media !== undefined;
  const tokens = useMemo(
    () => media?.tokens ?? parseMarkdown(text, streaming),
    [media, text, streaming],
  );
  const dir = directionOf(tokens);
  const prose = useMemo<Prose>(
    () => ({
      chatId,
      locale,
      dir,
      linksOnly: isPlain,
      friendlyTools,
      compactHeadings,
      scopeId,
      folders,
      open,
      onImageLoad,
    }),
    [
      chatId,
      locale,
      dir,
      isPlain,
      friendlyTools,
      compactHeadings,
      scopeId,
      folders,
      open,
      onImageLoad,
    ],
  );

  const [marker] = useState(() => new MessageMarker());
  const { marks, footnotes } = useMemo(
    () => marker.mark(tokens, { media, linksOnly, friendlyTools, redirects }),
    [marker, tokens, media, linksOnly, friendlyTools, redirects],
  );

  const groups = [];
  for (let start = 0; start < tokens.length; start += groupSize) {
    const end = start + groupSize;
    groups.push(
      <Group
        key={start}
        tokens={tokens.slice(start, end)}
        marks={marks.slice(start, end)}
        isOpen={streaming && end >= tokens.length}
      />,
    );
  }
  return (
    <ProseContext value={prose}>
      <div className={streaming ? "markdown is-growing" : "markdown"} dir={dir}>
        {groups}
        {footnotes && <FootnotesSection footnotes={footnotes} />}
      </div>
    </ProseContext>
  );
});

/** That of its first words: the browser's own choice passes over blocks that have theirs. */
const directionOf = (tokens: readonly MarkdownToken[]) =>
  textDirection(tokenPlainText(tokens.slice(0, 3)));

/** So many blocks are skipped together while they are out of sight. */
const groupSize = 32;

/** A part may be skipped out of sight once the browser has measured it. */
function skipWhenLaidOut(part: HTMLElement | null): () => void {
  const observer = new ResizeObserver(() => {
    part?.setAttribute("data-laid-out", "");
    observer.disconnect();
  });
  if (part) observer.observe(part);
  return () => observer.disconnect();
}

interface GroupProps {
  tokens: readonly MarkdownToken[];
  marks: readonly BlockMarks[];
  /** The text grows at the end of this group. */
  isOpen: boolean;
}

const isSameList = (one: readonly unknown[], other: readonly unknown[]) =>
  one.length === other.length && one.every((value, index) => value === other[index]);

const Group = memo(
  function Group({ tokens, marks, isOpen }: GroupProps) {
    const last = tokens.findLastIndex(({ type }) => type !== "space");
    const part = useRef<HTMLDivElement>(null);
    useLayoutEffect(() => {
      if (isOpen && part.current) keepGrowingText(part.current);
    });
    const isFull = tokens.length === groupSize && !isOpen;
    useEffect(() => (isFull ? skipWhenLaidOut(part.current) : undefined), [isFull]);
    return (
      <div ref={part} className="markdown-part">
        {tokens.map((token, index) => (
          // oxlint-disable-next-line react/no-array-index-key -- blocks have no other name
          <Block key={index} token={token} marks={marks[index]!} isOpen={isOpen && index >= last} />
        ))}
      </div>
    );
  },
  (one, other) =>
    one.isOpen === other.isOpen &&
    isSameList(one.tokens, other.tokens) &&
    isSameList(one.marks, other.marks),
);

interface BlockProps {
  token: MarkdownToken;
  marks: BlockMarks;
  isOpen: boolean;
}

const Block = memo(function Block({ token, marks, isOpen }: BlockProps) {
  const prose = useContext(ProseContext);
  const [wasGrowing] = useState(isOpen);
  const drawing = useMemo(
    () => ({ prose, marks, insideLink: false, isGrowing: isOpen, wasGrowing }),
    [prose, marks, isOpen, wasGrowing],
  );
  const media = marks.media.get(token);
  return (
    <>
      {!media?.hide && drawBlock(token, drawing)}
      {media?.after}
    </>
  );
});
