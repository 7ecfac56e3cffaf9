import { pageMembers, type PageMembersOptions } from "@zundra/protocol/page-api/page-members";
import publish from "./publish.ts?script";

/** What the shell runs in every page of the program: it makes the page's `zundra`. */
export function pageBridgeScript(options: PageMembersOptions = {}): string {
  return `const members = ${JSON.stringify(pageMembers(options))};\n${publish}`;
}
