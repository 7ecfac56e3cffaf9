import { Markdown } from "../workspace/transcript/markdown/markdown.tsx";
import arabic from "./answers/arabic.txt?raw";
import everyKind from "./answers/every-kind.txt?raw";
import long from "./answers/long.txt?raw";

const answers = { long, "every-kind": everyKind, arabic };

/** Whole answers, as they stand in a conversation. */
export function Answers() {
  return Object.entries(answers).map(([name, text]) => (
    <section key={name} id={name} aria-label={name}>
      <div className="assistant-prose">
        <Markdown text={text} chatId="gallery" />
      </div>
    </section>
  ));
}
