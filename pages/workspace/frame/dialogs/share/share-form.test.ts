import type { ShareOptions, ShareRecord } from "@zundra/protocol/records/shares";
import { expect, it, test } from "vitest";
import { shareError } from "./share-errors.ts";
import {
  type ArtifactHint,
  firstShareForm,
  formAgain,
  formOfLink,
  type ShareForm,
  shareArtifactCandidate,
  shareChoice,
  shareForm,
  shareSettings,
  withNewer,
} from "./share-form.ts";

const turn = (id: string, secret = false) => ({ id, label: id, secret });
const asset = (name: string, turnId: string, source: "generated" | "uploaded" = "generated") => {
  const interactive = name.endsWith(".html");
  const mime = name.endsWith(".png") ? "image/png" : "text/plain";
  return { id: `${turnId}/${name}`, name, turnId, source, mime, interactive };
};
const link: ShareRecord = {
  id: "1",
  kind: "c",
  url: "https://share.example/c/1",
  turnIds: ["t1"],
  assetIds: [],
  generation: 3,
};
const options: ShareOptions = {
  turns: [turn("t1"), turn("t2"), turn("t3", true)],
  assets: [
    asset("brief.txt", "t1", "uploaded"),
    asset("report.html", "t1"),
    asset("x.png", "t2"),
    asset("report.html", "t2"),
  ],
  shares: [],
};
const settingsOf = (form: ShareForm, from = options) =>
  shareSettings(form, shareChoice(from, form), 1000);

test("a new link has all messages and what was made in them, and needs secrets covered", () => {
  const form = shareForm(options, "c");
  expect(shareChoice(options, form)).toMatchObject({ isSensitive: true, canPublish: false });
  const covered = { ...form, redact: true, expiry: "7" as const };
  expect(shareChoice(options, covered).canPublish).toBe(true);
  expect(settingsOf(covered)).toEqual({
    kind: "c",
    turnIds: ["t1", "t2", "t3"],
    assetIds: ["t1/report.html", "t2/x.png", "t2/report.html"],
    redact: true,
    allowFork: true,
    expiresAt: 604_801_000,
  });
  // A file goes with its message.
  const fewer = { ...form, turnIds: new Set(["t1"]) };
  expect(settingsOf(fewer).assetIds).toEqual(["t1/report.html"]);
});

test("a link that stands is only changed where the user changes something", () => {
  const shared = { ...options, shares: [link] };
  const form = shareForm(shared, "c");
  expect(shareChoice(shared, form)).toMatchObject({ isChanged: false, newer: 1 });
  const all = withNewer(shared, form);
  expect([...all.turnIds, ...all.assetIds]).toEqual(["t1", "t2", "t2/x.png", "t2/report.html"]);
  expect(settingsOf(all, shared)).toMatchObject({ expectedGeneration: 3 });

  // Nobody copies it before it has the password.
  const closing = { ...form, usesPassword: true };
  expect(shareChoice(shared, closing)).toMatchObject({ isChanged: true, canPublish: false });

  const ending = { ...link, expiresAt: 5, protected: true, allowFork: false };
  const kept = formOfLink(shared, ending);
  expect(shareChoice(shared, kept).isChanged).toBe(false);
  expect(settingsOf(kept, shared)).not.toHaveProperty("expiresAt");
  expect(settingsOf({ ...kept, expiry: "none" }, shared).expiresAt).toBeNull();
  const open = { ...kept, usesPassword: false, removesPassword: true };
  expect(settingsOf(open, shared)).toMatchObject({ removePassword: true, allowFork: false });
});

test("nothing is ticked but by the user, once there is a link", () => {
  const emptied = { ...link, turnIds: ["gone"], assetIds: ["gone/a.txt"], expiresAt: 5 };
  const shared = { ...options, shares: [{ ...link, id: "0" }, emptied] };
  const form = formOfLink(shared, emptied);
  const nothing = { turnIds: new Set(), assetIds: new Set() };
  expect(form).toMatchObject({ link: emptied, ...nothing });
  expect(shareChoice(shared, form)).toMatchObject({ isChanged: false, canPublish: false });

  // It was changed elsewhere, and then deleted.
  const newer = { ...emptied, generation: 4, turnIds: ["t2"] };
  const changed = formAgain({ ...options, shares: [shared.shares[0]!, newer] }, form);
  expect(changed).toMatchObject({ link: newer, turnIds: new Set(["t2"]), expiry: "keep" });
  expect(formAgain(options, changed)).toMatchObject({
    link: undefined,
    turnIds: new Set(["t2"]),
    expiry: "1",
  });
});

it.each([
  [false, "", false],
  [false, "12345", false],
  [false, "123456", true],
  [true, "", true],
  [true, "12345", false],
])("a password has six characters, or stays as it was (protected %s, %j)", (isKnown, text, can) => {
  const form = formOfLink(options, { ...link, protected: isKnown });
  const typed = { ...form, usesPassword: true, password: text };
  expect(shareChoice(options, typed).canPublish).toBe(can);
});

it.each<[ArtifactHint, string | undefined]>([
  [{ kind: "html", filePath: "C:\\a\\Report.HTML", turnId: "t2" }, "t2/report.html"],
  [{ kind: "html", filePath: "/a/report.html", turnId: "t3" }, "t1/report.html"],
  [{ kind: "image", filePath: "/gone.png", name: "x.png" }, "t2/x.png"],
  [{ kind: "image", name: "Drawing", turnId: "t2" }, "t2/x.png"],
  [{ kind: "svg", name: "Drawing", turnId: "t2" }, undefined],
])("the artifact of the canvas is found among the files: %j", (hint, id) => {
  expect(shareArtifactCandidate(options, hint)?.id).toBe(id);
});

test("from the canvas the dialog opens with its file, and with the link that this has", () => {
  const artifact = { ...link, id: "2", kind: "a" as const, assetIds: ["t2/x.png"] };
  const shared = { ...options, shares: [link, artifact] };
  const form = firstShareForm(shared, { kind: "image", filePath: "x.png" });
  expect(form).toMatchObject({ mode: "a", link: artifact });
  expect(settingsOf(form, shared)).toMatchObject({ turnIds: ["t2"], assetIds: ["t2/x.png"] });
  expect(firstShareForm({ ...shared, assets: [] }, { kind: "image" }).mode).toBe("c");
});

it.each([
  [{ code: "share_asset_limit", message: "Choose nonempty files" }, "share.errorAssetLimit"],
  [new Error("The selected transcript exceeds the share limit."), "share.errorTranscriptLimit"],
  [new Error("A selected share file is unavailable."), "share.errorFileChanged"],
  ["Error: share_generation_changed", "share.errorConcurrentUpdate"],
  [{ code: "session_not_found", message: "Gone" }, undefined],
])("a failure is told in the user's words: %s", (failure, text) => {
  expect(shareError(failure)?.text).toBe(text);
});
