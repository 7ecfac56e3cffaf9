import type { ComponentType } from "react";
import { createRoot } from "react-dom/client";
import type { Root } from "react-dom/client";
import ReactMarkdown from "react-markdown";
import { Streamdown } from "streamdown";
import { createWorkspaceController } from "../workspace/store/workspace-controller.ts";
import { WorkspaceProvider } from "../workspace/store/workspace-context.tsx";
import { Markdown } from "../workspace/transcript/markdown/markdown.tsx";
import { mixedAnswer } from "./mixed-answer.ts";
import "../workspace/kit/base.css";

interface AnswerProps {
  text: string;
  streaming: boolean;
}

const store = createWorkspaceController(undefined);
const answer = mixedAnswer(120_000);

const renderers = {
  ours: ({ text, streaming }) => (
    <WorkspaceProvider store={store}>
      <Markdown text={text} streaming={streaming} chatId="bench" />
    </WorkspaceProvider>
  ),
  streamdown: ({ text, streaming }) => (
    <Streamdown mode={streaming ? "streaming" : "static"}>{text}</Streamdown>
  ),
  "react-markdown": ({ text }) => <ReactMarkdown>{text}</ReactMarkdown>,
} satisfies Record<string, ComponentType<AnswerProps>>;

const nextFrame = () =>
  new Promise<void>((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve));
  });

/** Until what was asked is drawn, also by those who take their time. */
async function settle(): Promise<void> {
  for (let frame = 0; frame < 4; frame++) await nextFrame();
}

const tokenLength = 5;
let answers = 0;

/** What the benchmark drives; it reads from outside how long the page was at work. */
const bench = {
  place: document.createElement("div"),
  root: undefined as Root | undefined,
  beginning: "",

  draw(name: keyof typeof renderers, length: number, streaming: boolean) {
    const Answer: ComponentType<AnswerProps> = renderers[name];
    const text = this.beginning + answer.slice(0, length);
    this.root?.render(<Answer text={text} streaming={streaming} />);
  },

  /** Shows an answer that nobody has seen before. */
  async open(name: keyof typeof renderers, length: number, streaming: boolean) {
    this.beginning = `Answer ${++answers}\n\n`;
    this.place = document.createElement("div");
    document.body.append(this.place);
    this.root = createRoot(this.place);
    this.draw(name, length, streaming);
    await settle();
  },

  /** Lets the answer grow by so many tokens, one for each frame. */
  async grow(name: keyof typeof renderers, length: number, tokens: number) {
    for (let token = 1; token <= tokens; token++) {
      this.draw(name, length + token * tokenLength, true);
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
