import { expect, test } from "vitest";
import { clientProfileOf } from "./client-profile.ts";

const phoneBrowser = { client: "web", system: "Linux armv8l", width: 700, hasCoarsePointer: true };

test.each([
  [phoneBrowser, { platform: "web", shell: "mobile", touch: true }],
  [
    { ...phoneBrowser, width: 701 },
    { platform: "web", shell: "desktop", touch: true },
  ],
  [
    { ...phoneBrowser, client: "ios", width: 1024 },
    { platform: "ios", shell: "mobile", touch: true },
  ],
  [
    { client: undefined, system: "MacIntel", width: 600, hasCoarsePointer: false },
    { platform: "macos", shell: "desktop", touch: false },
  ],
  [
    { client: "macos", system: "Linux x86_64", width: 600, hasCoarsePointer: false },
    { platform: "windows", shell: "desktop", touch: false },
  ],
])("%o is %o", (surroundings, profile) => {
  expect(clientProfileOf(surroundings)).toEqual(profile);
});
