import onePassword from "../../assets/brands/color/1password.svg";
import bitwarden from "../../assets/brands/color/bitwarden.svg";
import keepassxc from "../../assets/brands/color/keepassxc.svg";
import lastpass from "../../assets/brands/color/lastpass.svg";
import outlook from "../../assets/brands/color/outlook.svg";
import protonPass from "../../assets/brands/color/proton-pass.svg";
import telegram from "../../assets/brands/color/telegram.svg";
import wechat from "../../assets/brands/color/wechat.svg";
import whatsapp from "../../assets/brands/color/whatsapp.svg";
import { brandMarks } from "../browser/brand-marks.ts";

interface AppMark {
  image: string | undefined;
  /** Drawn in the colour of text. */
  monochrome?: true;
}

/** By what a name holds. The first that fits counts. */
const marks: readonly (readonly [name: RegExp, mark: AppMark])[] = [
  [/1password/, { image: onePassword }],
  [
    /apple passwords|^(?:passwords|keychain|钥匙串)$/,
    { image: brandMarks.apple, monochrome: true },
  ],
  [/bitwarden/, { image: bitwarden }],
  [/proton/, { image: protonPass }],
  [/lastpass/, { image: lastpass }],
  [/keepass/, { image: keepassxc }],
  [/wechat|weixin|微信/, { image: wechat }],
  [/whatsapp/, { image: whatsapp }],
  [/telegram/, { image: telegram }],
  [/slack/, { image: brandMarks.slack }],
  [/discord/, { image: brandMarks.discord }],
  [/notion/, { image: brandMarks.notion, monochrome: true }],
  [/figma/, { image: brandMarks.figma }],
  [/github/, { image: brandMarks.github, monochrome: true }],
  [/dropbox/, { image: brandMarks.dropbox }],
  [/spotify/, { image: brandMarks.spotify }],
  [/chrome|google/, { image: brandMarks.google }],
  [/outlook/, { image: outlook }],
  [/edge|teams|microsoft/, { image: brandMarks.microsoft }],
];

/** The sign of a well-known application, for where its own isn't known. */
export function markOfApp(name: string): AppMark | undefined {
  const folded = name.trim().toLowerCase();
  return marks.find(([fits]) => fits.test(folded))?.[1];
}
