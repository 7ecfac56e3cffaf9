import { useState } from "react";
import { Dialog } from "../workspace/kit/dialog.tsx";
import { useMenuHost } from "../workspace/kit/menus/menu-host.tsx";
import type { PromptDialogOptions } from "../workspace/kit/prompt-dialog.tsx";
import { SelectButton } from "../workspace/kit/select-button.tsx";
import { pause } from "./pause.ts";
import { Specimen, Specimens } from "./specimen.tsx";

const prompts: Readonly<Record<string, PromptDialogOptions>> = {
  Rename: {
    title: "Rename chat",
    label: "Name",
    initial: "Tides",
    placeholder: "Name of the chat",
    submit: () => pause(400),
  },
  Delete: {
    title: "Delete chat?",
    message: "“Tides” will be permanently deleted. This can’t be undone.",
    confirm: "Delete",
    danger: true,
    submit: () => undefined,
  },
  Allow: {
    title: "Run everything?",
    message: "The agent will edit files and run commands without asking.",
    confirm: "Allow",
    tone: "warning",
    submit: () => undefined,
  },
  "A failing one": {
    title: "New project",
    label: "Name",
    confirm: "Create",
    submit: () => Promise.reject(new Error("[zundra:git-busy]")),
  },
  "Only to read": { title: "About", message: "There is nothing to confirm here." },
};

function Nested() {
  const [depth, setDepth] = useState(0);
  const [size, setSize] = useState("a4");
  const sizes = [
    { value: "a4", label: "A4" },
    { value: "a5", label: "A5" },
  ];
  const close = () => setDepth((open) => open - 1);
  return (
    <>
      <button className="button" onClick={() => setDepth(1)}>
        Two, one above the other
      </button>
      {[1, 2].slice(0, depth).map((level) => (
        <Dialog key={level} labelledBy={`dialog-${level}`} onClose={close}>
          <div className="dialog-sample">
            <h2 id={`dialog-${level}`}>Dialog {level}</h2>
            <SelectButton label={`Size ${level}`} value={size} options={sizes} onChange={setSize} />
            <a href="#dialogs">A link</a>
            <button className="button" onClick={() => setDepth(2)}>
              Open the next
            </button>
          </div>
        </Dialog>
      ))}
    </>
  );
}

/** Begins with what can't take the focus, and ends with what Tab knows as one stop. */
function Form() {
  const [isOpen, setOpen] = useState(false);
  const { openMenu } = useMenuHost();
  return (
    <>
      <button className="button" onClick={() => setOpen(true)}>
        A form
      </button>
      {isOpen && (
        <Dialog labelledBy="form" onClose={() => setOpen(false)}>
          <form className="dialog-sample">
            <h2 id="form">A form</h2>
            <input type="file" hidden />
            <button type="button" className="button" disabled>
              Not now
            </button>
            <button
              type="button"
              className="button"
              aria-haspopup="menu"
              aria-expanded="false"
              onClick={(event) => openMenu(event.currentTarget, [{ emptyText: "Nothing here" }])}
            >
              An empty menu
            </button>
            {["One", "Two", "Three"].map((name) => (
              <label key={name} className="choice">
                <input type="radio" name="answer" defaultChecked={name === "One"} />
                <span>{name}</span>
              </label>
            ))}
          </form>
        </Dialog>
      )}
    </>
  );
}

export function Dialogs() {
  const { dialog } = useMenuHost();
  const askTwice = () =>
    dialog({
      title: "Delete project?",
      confirm: "Delete",
      submit: () => dialog({ title: "Its files too?", confirm: "Delete", submit: () => undefined }),
    });
  return (
    <Specimens title="Dialogs">
      <Specimen name="PromptDialog">
        {Object.entries(prompts).map(([name, options]) => (
          <button key={name} className="button" onClick={() => dialog(options)}>
            {name}
          </button>
        ))}
        <button className="button" onClick={askTwice}>
          One after the other
        </button>
      </Specimen>
      <Specimen name="Dialog">
        <Nested />
        <Form />
      </Specimen>
    </Specimens>
  );
}
