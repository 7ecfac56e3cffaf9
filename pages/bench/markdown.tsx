import type { ComponentType } from "react";
import { createRoot } from "react-dom/client";
import type { Root } from "react-dom/client";
import ReactMarkdown from "react-markdown";
import { defaultRemarkPlugins, Streamdown } from "streamdown";
import { mediaEntriesOfMarkdown } from "../workspace/chat/activity/media/answer-media.ts";
import type {
  MediaReference,
  ResolveMedia,
} from "../workspace/chat/activity/media/answer-media.ts";
import { splitSourcesSection } from "../workspace/facts/links/split-sources.ts";
import { createWorkspaceController } from "../workspace/store/workspace-controller.ts";
import { WorkspaceProvider } from "../workspace/store/workspace-context.tsx";
import { Markdown } from "../workspace/content/markdown/markdown.tsx";
import { answerPart, mixedAnswer } from "./mixed-answer.ts";
import "../workspace/kit/base.css";

interface AnswerProps {
  text: string;
  streaming: boolean;
}

const store = createWorkspaceController(undefined);

const resolve: ResolveMedia<MediaReference> = ({ href }) =>
  href.endsWith(".py") ? { kind: "image", keys: [href] } : undefined;
const draw = () => <figure />;

const renderers = {
  /** As a conversation draws it: without its list of sources, with what it names below it. */
  ours: ({ text, streaming }) => {
    const { body } = splitSourcesSection(text, streaming);
    const media = mediaEntriesOfMarkdown(body, resolve, new Set(), draw, streaming);
    return (
      <WorkspaceProvider store={store}>
        <Markdown text={body} streaming={streaming} media={media} chatId="bench" />
      </WorkspaceProvider>
    );
  },
  streamdown: ({ text, streaming }) => (
    <Streamdown mode={streaming ? "streaming" : "static"}>{text}</Streamdown>
  ),
  // With tables, as the others.
  "react-markdown": ({ text }) => (
    <ReactMarkdown remarkPlugins={Object.values(defaultRemarkPlugins)}>{text}</ReactMarkdown>
  ),
} satisfies Record<string, ComponentType<AnswerProps>>;

const nextFrame = () =>
  new Promise<void>((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve));
  });

/** Until what was asked is drawn, also by those who take their time. */
async function settle(): Promise<void> {
  for (let frame = 0; frame < 4; frame++) await nextFrame();
}

let answers = 0;

/** What the benchmark drives; it reads from outside how long the page was at work. */
const bench = {
  place: document.createElement("div"),
  root: undefined as Root | undefined,
  /** The answer as it grows. Whoever receives it joins it, and not who draws it. */
  texts: [] as string[],

  draw(name: keyof typeof renderers, text: string | undefined, streaming: boolean) {
    const Answer: ComponentType<AnswerProps> = renderers[name];
    this.root?.render(<Answer text={text ?? ""} streaming={streaming} />);
  },

  /** Shows an answer that nobody has seen before, and prepares how it goes on in so many steps. */
  async open(name: keyof typeof renderers, length: number, steps: number) {
    const beginning = `Answer ${++answers}\n\n${mixedAnswer(length)}`;
    const part = answerPart(0);
    this.texts = Array.from({ length: steps }, (_, step) => {
      const text = beginning + part.slice(0, ((step + 1) * part.length) / steps);
      // Makes one string of it.
      text.charCodeAt(0);
      return text;
    });
    this.place = document.createElement("div");
    document.body.append(this.place);
    this.root = createRoot(this.place);
    this.draw(name, beginning, steps > 0);
    await settle();
  },

  /** One step for each frame. */
  async grow(name: keyof typeof renderers) {
    for (const text of this.texts) {
      this.draw(name, text, true);
      await nextFrame();
    }
    await settle();
  },

  close() {
    this.root?.unmount();
    this.place.remove();
  },
};

Object.assign(globalThis, { bench });
