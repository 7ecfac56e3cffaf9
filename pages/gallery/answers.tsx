import { useEffect, useState } from "react";
import { TerminalCard } from "../workspace/chat/activity/terminal/terminal-card.tsx";
import { Markdown } from "../workspace/content/markdown/markdown.tsx";
import arabic from "./answers/arabic.txt?raw";
import everyKind from "./answers/every-kind.txt?raw";
import long from "./answers/long.txt?raw";
import pictures from "./answers/pictures.txt?raw";

const answers = { long, "every-kind": everyKind, pictures, arabic };

const output = [
  "\u001b[1mtests/test_page.py\u001b[0m \u001b[32m....\u001b[31mF\u001b[0m",
  "\u001b[31mFAILED\u001b[0m test_page_is_fast - assert 3626 < 1000",
  "1 failed, 4 passed in 3.9s",
].join("\n");

/** An answer that the test writes: it sends the whole text again and again, as "answer" events. */
function GrowingAnswer() {
  const [answer, setAnswer] = useState({ text: "", streaming: true });
  useEffect(() => {
    const take = (event: Event) => setAnswer((event as CustomEvent<typeof answer>).detail);
    addEventListener("answer", take);
    return () => removeEventListener("answer", take);
  }, []);
  return <Markdown chatId="gallery" {...answer} />;
}

/** Whole answers, as they stand in a conversation, and commands. */
export function Answers() {
  return (
    <>
      {Object.entries(answers).map(([name, text]) => (
        <section key={name} id={name} aria-label={name}>
          <div className="assistant-prose">
            <Markdown text={text} chatId="gallery" />
          </div>
        </section>
      ))}
      <section id="growing" aria-label="growing">
        <GrowingAnswer />
      </section>
      <section id="commands" aria-label="commands">
        <TerminalCard command="python3 -m pytest --quiet tests" output={output} exitCode={1} />
        <TerminalCard command={"echo one\n".repeat(9)} output="" exitCode={0} />
      </section>
    </>
  );
}
