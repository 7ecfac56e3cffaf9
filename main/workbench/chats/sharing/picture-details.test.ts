import { expect, test } from "vitest";
import { withoutPictureDetails } from "./picture-details.ts";

const latin = (text: string) => Buffer.from(text, "latin1");
const exif = latin(
  "Exif\0\0II*\0\x08\0\0\0\x01\0\x12\x01\x03\0\x01\0\0\0\x06\0\0\0\0\0\0\0Harbour of Ada",
);
const scan = latin("\xff\xda\0\x04\0\0picture\xff\0\xff\xd0picture\xff\xd9");
const chunk = (type: string, data: string) =>
  latin(`\0\0\0${String.fromCharCode(data.length)}${type}${data}\0\0\0\0`);
const box = (type: string, content: string): string =>
  `\0\0\0${String.fromCharCode(content.length + 8)}${type}${content}`;
const pngStart = latin("\x89PNG\r\n\x1a\n");

test.each([
  [
    "a photo, which stays turned",
    [latin("\xff\xd8\xff\xe1\0"), Buffer.from([exif.length + 2]), exif, scan, latin("Ada's film")],
    [
      latin("\xff\xd8\xff\xe1\0\x22Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06"),
      scan,
    ],
  ],
  [
    "a drawing",
    [pngStart, chunk("IHDR", "1"), chunk("tEXt", "Author\0Ada"), chunk("IEND", ""), latin("Ada")],
    [pngStart, chunk("IHDR", "1"), chunk("IEND", "")],
  ],
  [
    "a picture of the web",
    [latin("RIFF\x22\0\0\0WEBPVP8X\x02\0\0\0\x18\0EXIF\x03\0\0\0Ada\0VP8 \x02\0\0\0ab")],
    [latin("RIFF\x18\0\0\0WEBPVP8X\x02\0\0\0\x10\0VP8 \x02\0\0\0ab")],
  ],
  [
    "a small film",
    [
      latin(
        "GIF89a\x01\0\x01\0\0\0\0!\xfe\x03Ada\0!\xff\x0bNETSCAPE2.0\x03\x01\0\0\0,\0\0\0\0\x01\0\x01\0\0\x02\x02ab\0;",
      ),
    ],
    [latin("NETSCAPE"), latin("\x02\x02ab\0;")],
  ],
  [
    "a recording",
    [latin("RIFF\x26\0\0\0WAVEfmt \x02\0\0\0abLIST\x04\0\0\0Ada\0data\x02\0\0\0cd")],
    [latin("RIFF\x18\0\0\0WAVEfmt \x02\0\0\0abdata\x02\0\0\0cd")],
  ],
  ["a song", [latin("fLaC\0\0\0\x02ab\x84\0\0\x03Adasound")], [latin("fLaC\x80\0\0\x02absound")]],
  ["a sound", [latin("ID3\x04\0\0\0\0\0\x03Ada\xff\xfbsound")], [latin("\xff\xfbsound")]],
  [
    "a picture of a phone",
    [
      latin(box("ftyp", "heic") + box("mdat", "picture Here Ada was in May")),
      latin(
        box(
          "meta",
          "\0\0\0\0" +
            box("iinf", "\0\0\0\0\0\x01" + box("infe", "\x02\0\0\0\0\x07\0\0Exif\0")) +
            box("iloc", "\0\0\0\0\x44\0\0\x01\0\x07\0\0\0\x01\0\0\0\x1c\0\0\0\x13"),
        ),
      ),
    ],
    [latin("picture \0\0\0\0MM\0*\0\0\0\x08"), latin("iloc")],
  ],
  [
    "a film",
    [latin("\0\0\0\x0cftypqt  \0\0\0\x1emoov\0\0\0\x0budtaAda\0\0\0\x0bmvhd123\0\0\0\x0bmdatabc")],
    [latin("\0\0\0\x0bfree\0\0\0\0\0\0\x0bmvhd123\0\0\0\x0bmdatabc")],
  ],
])("nobody learns from %s who made it, and where", (_name, parts, kept) => {
  const plain = withoutPictureDetails(Buffer.concat(parts)).toString("latin1");
  expect(plain).not.toMatch(/Ada|Harbour/);
  for (const part of kept) expect(plain).toContain(part.toString("latin1"));
});
