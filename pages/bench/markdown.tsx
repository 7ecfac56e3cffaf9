import type { ComponentType } from "react";
import { createRoot } from "react-dom/client";
import type { Root } from "react-dom/client";
import ReactMarkdown from "react-markdown";
import { defaultRemarkPlugins, Streamdown } from "streamdown";
import { createWorkspaceController } from "../workspace/store/workspace-controller.ts";
import { WorkspaceProvider } from "../workspace/store/workspace-context.tsx";
import { Markdown } from "../workspace/transcript/markdown/markdown.tsx";
import { answerPart, mixedAnswer } from "./mixed-answer.ts";
import "../workspace/kit/base.css";

interface AnswerProps {
  text: string;
  streaming: boolean;
}

const store = createWorkspaceController(undefined);

const renderers = {
  ours: ({ text, streaming }) => (
    <WorkspaceProvider store={store}>
      <Markdown text={text} streaming={streaming} chatId="bench" />
    </WorkspaceProvider>
  ),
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
  beginning: "",

  draw(name: keyof typeof renderers, text: string, streaming: boolean) {
    const Answer: ComponentType<AnswerProps> = renderers[name];
    this.root?.render(<Answer text={this.beginning + text} streaming={streaming} />);
  },

  /** Shows an answer that nobody has seen before. */
  async open(name: keyof typeof renderers, length: number, streaming: boolean) {
    this.beginning = `Answer ${++answers}\n\n${mixedAnswer(length)}`;
    this.place = document.createElement("div");
    document.body.append(this.place);
    this.root = createRoot(this.place);
    this.draw(name, "", streaming);
    await settle();
  },

  /** Writes a further part in so many steps, one for each frame. */
  async grow(name: keyof typeof renderers, steps: number) {
    const part = answerPart(0);
    for (let step = 1; step <= steps; step++) {
      this.draw(name, part.slice(0, (step * part.length) / steps), true);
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
