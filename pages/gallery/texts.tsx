import { markReadingScripts } from "../workspace/kit/reading/mark-reading-scripts.ts";
import { ReadingText } from "../workspace/kit/reading/reading-text.tsx";
import { Specimen, Specimens } from "./specimen.tsx";

const texts = [
  "The quick brown fox jumps over the lazy dog.",
  "Привет, world: two writing systems in one line.",
  "漢字とかなのあるテキスト with a few words",
  "这是一个测试，中文 and English",
  "نص عربي مع كلمات English",
  "טקסט בעברית, 123",
  "हिन्दी में एक वाक्य",
  "ข้อความภาษาไทย",
  "한국어 문장입니다",
];

const html = `
  <p lang="zh-Hant">繁體中文 and <code>程式碼</code></p>
  <p lang="en">Chinese (中文) in an English text, Привет too</p>
  <ul><li>שלום</li><li dir="ltr">an item of its own mind</li></ul>`;

const tips = {
  Below: {},
  Above: { "data-tooltip-side": "top" },
  Right: { "data-tooltip-side": "right" },
  Left: { "data-tooltip-side": "left" },
};

export function Texts() {
  return (
    <Specimens title="Texts and tooltips">
      <Specimen name="ReadingText">
        <div className="text-sample">
          {texts.map((text) => (
            <ReadingText key={text} as="p" text={text} />
          ))}
        </div>
      </Specimen>
      <Specimen name="markReadingScripts">
        {/* oxlint-disable-next-line react/no-danger -- written right above */}
        <div
          className="text-sample marked"
          dangerouslySetInnerHTML={{ __html: markReadingScripts(html) }}
        />
      </Specimen>
      <Specimen name="Tooltips">
        {Object.entries(tips).map(([name, side]) => (
          <button
            key={name}
            className="button"
            data-tooltip={`Shown ${name.toLowerCase()}`}
            {...side}
          >
            {name}
          </button>
        ))}
        <button
          className="button"
          data-tooltip="https://www.example.org/a/rather/long/path/that/needs/more/than/one/line?and=a&query=too"
        >
          Address
        </button>
        <button className="button" data-tooltip="/home/me/projects/zundra/pages/gallery/texts.tsx">
          Path
        </button>
      </Specimen>
      <Specimen name="Tooltips of texts that are cut off">
        <button className="button cut-sample" data-tooltip="Fits" data-tooltip-overflow="self">
          Fits
        </button>
        <button
          className="button cut-sample"
          data-tooltip="Too long for its little box"
          data-tooltip-overflow="self"
        >
          Too long for its little box
        </button>
      </Specimen>
    </Specimens>
  );
}
