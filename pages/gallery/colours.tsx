import { Specimen, Specimens } from "./specimen.tsx";

const grounds = [
  "ground",
  "ground-beside",
  "ground-above",
  "ground-inset",
  "ground-said",
  "ground-call",
  "fill-hover",
  "fill-pressed",
];
const words = ["text", "text-soft", "accent", "danger", "warning", "success"];
const sizes = ["greeting", "title", "section", "heading", "reading", "text", "small", "tiny"];

export function Colours() {
  return (
    <Specimens title="Colours and sizes">
      <Specimen name="Texts on grounds">
        <div className="colour-table">
          {grounds.map((ground) => (
            <p key={ground} style={{ background: `var(--${ground})` }}>
              <code>{ground}</code>
              {words.map((word) => (
                <span key={word} style={{ color: `var(--${word})` }}>
                  {word}
                </span>
              ))}
            </p>
          ))}
        </div>
      </Specimen>
      <Specimen name="Sizes">
        <div className="text-sample">
          {sizes.map((size) => (
            <p key={size} style={{ fontSize: `var(--size-${size})` }}>
              {size}: Hold conversations with agents
            </p>
          ))}
        </div>
      </Specimen>
    </Specimens>
  );
}
