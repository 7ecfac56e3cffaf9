import { expect, test } from "vitest";
import { isServiceRoute } from "./service-routes.ts";

const hex = "0123456789abcdef".repeat(2);

test.each([
  `bots/bot_${hex}/connectors/slack`,
  "bots/templates/import",
  "devices/device-1.a:b?permanent=",
  "devices/push-token/a",
  "projects/p/copies",
  "requests/r/answer",
  "schedules?includeArchived=true",
  "sessions?cursor=a%3Db",
  "sessions/c/browser-handovers",
  `shares/${hex}/fork`,
  "workspace/billing/portal",
  "workspace/extensions/mcp/login",
  "workspace/google-subscription/begin",
  "workspace/key",
  "workspace/voice",
])("pages get an answer from %s", (path) => {
  expect(isServiceRoute(`/v1/${path}`)).toBe(true);
  expect(isServiceRoute(`/v1/${path}#`)).toBe(false);
});
