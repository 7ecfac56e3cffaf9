import { expect, test } from "vitest";
import { parseZundraDeepLink } from "./deep-links.ts";

test.each<[unknown, object | null]>([
  ["zundra://settings", { kind: "settings", tab: "general" }],
  ["zundra://Settings/notifications/", { kind: "settings", tab: "notifications" }],
  ["zundra://settings/google", { kind: "settings", tab: "general", section: "google-billing" }],
  ["zundra://settings/secret", null],
  ["zundra://settings/models/more", null],
  ["zundra://chat/c_1?request=a:b", { kind: "chat", chatId: "c_1", requestId: "a:b" }],
  ["zundra://chat/c-1", { kind: "chat", chatId: "c-1" }],
  ["zundra://chat/c?request=", null],
  ["zundra://chat/a/b", null],
  ["zundra://chat/..%2Fc", null],
  ["zundra://chat:80/c", null],
  ["zundra://user@chat/c", null],
  [`zundra://chat/${"c".repeat(512)}`, null],
  ["zundra://auth-complete", null],
  ["https://settings/models", null],
  ["zundra://[", null],
  [undefined, null],
])("%s", (address, link) => expect(parseZundraDeepLink(address)).toEqual(link));
