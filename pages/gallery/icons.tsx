import { AgentIcon } from "../workspace/kit/icons/agent-icon.tsx";
import { DeviceGlyph } from "../workspace/kit/devices/device-glyph.tsx";
import type { DeviceKind } from "../workspace/kit/devices/device-glyph.tsx";
import { FileIcon } from "../workspace/kit/icons/file-icon.tsx";
import { iconDrawings } from "../workspace/facts/icons/icon-drawings.ts";
import { DoubleCheckGlyph, Icon } from "../workspace/kit/icons/icon.tsx";
import type { IconName } from "../workspace/kit/icons/icon.tsx";
import { MediaGlyph } from "../workspace/kit/icons/media-glyph.tsx";
import { Specimen, Specimens } from "./specimen.tsx";

const inlineNames: IconName[] = ["stop", "downloadSolid", "cloud", "github"];
const names = [...(Object.keys(iconDrawings) as IconName[]), ...inlineNames].toSorted();

const files = [
  "index.html",
  "deck.pptx",
  "site.css",
  "site.scss",
  "main.js",
  "main.ts",
  "app.tsx",
  "main.py",
  "data.json",
  "README.md",
  "costs.xlsx",
  "letter.docx",
  "paper.pdf",
  "logo.svg",
  "photo.png",
  "song.mp3",
  "film.mp4",
  "all.zip",
  "rows.sql",
  "run.sh",
  "main.rs",
  "main.go",
  "Makefile",
];

const media = [
  "play",
  "pause",
  "rewind",
  "forward",
  "volume",
  "volumeMute",
  "loop",
  "fullscreen",
  "spotify",
  "youtube",
];

const devices: readonly (readonly [DeviceKind, string?])[] = [
  ["macos-computer"],
  ["windows-computer"],
  ["android-phone"],
  ["iphone"],
  ["phone"],
  ["ipad"],
  ["computer"],
  ["web", "Chrome"],
  ["web", "Safari"],
  ["web", "Firefox"],
  ["web", "Opera"],
  ["web", "Other"],
];

export function Icons() {
  return (
    <Specimens title="Icons">
      <Specimen name="Icon">
        <ul className="icon-list">
          {names.map((name) => (
            <li key={name}>
              <Icon name={name} />
              <span>{name}</span>
            </li>
          ))}
        </ul>
      </Specimen>
      <Specimen name="FileIcon">
        <ul className="icon-list">
          <li>
            <FileIcon filePath="src" kind="directory" />
            <span>src</span>
          </li>
          {files.map((file) => (
            <li key={file}>
              <FileIcon filePath={file} />
              <span>{file}</span>
            </li>
          ))}
        </ul>
      </Specimen>
      <Specimen name="MediaGlyph">
        <ul className="icon-list">
          {media.map((kind) => (
            <li key={kind}>
              <MediaGlyph kind={kind} />
              <span>{kind}</span>
            </li>
          ))}
        </ul>
      </Specimen>
      <Specimen name="DeviceGlyph">
        <ul className="icon-list">
          {devices.map(([kind, browser = ""]) => (
            <li key={kind + browser}>
              <DeviceGlyph kind={kind} deviceName={browser} />
              <span>{browser || kind}</span>
            </li>
          ))}
        </ul>
      </Specimen>
      <Specimen name="AgentIcon, DoubleCheckGlyph">
        <AgentIcon agent="zundra" />
        <AgentIcon agent="codex" />
        <AgentIcon agent="claude" />
        <AgentIcon agent="another" />
        <DoubleCheckGlyph />
      </Specimen>
    </Specimens>
  );
}
