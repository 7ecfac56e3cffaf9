import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { expect, test, vi } from "vitest";
import type { PersonalBotsApi } from "../../store/assistants/personal-bots-api.ts";
import { formOf } from "./assistant-form.ts";
import {
  changePhoto,
  createAssistant,
  type EditorDoor,
  orderOf,
  saveAssistant,
} from "./editor-saving.ts";
import { unsavedForm } from "./unsaved-forms.ts";
import { assistantSlug } from "./slug.ts";

const planner = {
  id: "bot_1",
  slug: "planner",
  name: "Planner",
  avatar: "ink-fox",
  soulMarkdown: "Plans.",
  updatedAt: "1",
} as PersonalBot;

function doorTo(api: Partial<PersonalBotsApi>) {
  const shown: Partial<PersonalBot>[] = [];
  const photos: string[] = [];
  const problems: string[] = [];
  const door: EditorDoor = {
    api,
    show: (bot) => void shown.push(bot),
    setPhoto: (_id, address) => void photos.push(address),
    tell: (problem) => void problems.push(problem),
    textOf: (error) => (error instanceof Error ? error.message : ""),
    refresh: async () => undefined,
  };
  return { door, shown, photos, problems };
}

test.each([
  ["Ünïcode Café", [], "unicode-cafe"],
  ["123 Bot", [], "a-123-bot"],
  ["小助手", [], "assistant"],
  ["x".repeat(60), [], "x".repeat(40)],
  ["Planner", ["planner", "planner-2"], "planner-3"],
])("%s is called by its name in addresses", (name, taken, slug) => {
  expect(assistantSlug(name, taken)).toBe(slug);
});

test("a taken name gets another end once, and nobody makes an assistant twice", async () => {
  const taken = Object.assign(new Error("taken"), { code: "bot_slug_taken" });
  const save = vi.fn<PersonalBotsApi["save"]>();
  const { door } = doorTo({ save });
  const form = { ...formOf("new", []), name: " Planner " };
  const unsaved = unsavedForm("ada", "new");
  const create = () => {
    const { order = orderOf(form, []) } = unsaved.get();
    return createAssistant(door, form, { order, keep: unsaved.order });
  };

  save.mockRejectedValueOnce(taken).mockRejectedValueOnce(new Error("The answer got lost."));
  await expect(create()).rejects.toThrow("lost");
  save.mockResolvedValueOnce(planner);
  await create();
  const [first, second, third] = save.mock.calls;
  expect(first?.[0]).toMatchObject({ slug: "planner", name: "Planner", avatar: "ink-quill" });
  expect(second?.[0].slug).toMatch(/^planner-[a-z0-9]{4}$/);
  expect(second?.[2]).not.toBe(first?.[2]);
  expect(third).toEqual(second);

  unsaved.change({ name: "Organiser" });
  expect(unsavedForm("ada", "new").get()).toEqual({ changes: { name: "Organiser" } });
  expect(unsavedForm("ben", "new").get().changes).toEqual({});
});

test("an assistant whose face fails is there all the same", async () => {
  const { door, problems, photos } = doorTo({
    save: async () => planner,
    generateAvatar: async () => Promise.reject(new Error("busy")),
  });
  const form = { ...formOf("new", []), name: "Planner", description: "a calendar with a hat" };
  const options = { order: orderOf(form, []), keep: () => undefined };
  await expect(createAssistant(door, form, options)).resolves.toBe(planner);
  await vi.waitFor(() => expect(problems).toHaveLength(1));
  expect(photos).toEqual([]);
});

test("what is saved builds on the photo that is still on its way, and is taken back when refused", async () => {
  const save = vi.fn<PersonalBotsApi["save"]>();
  const withPhoto = { ...planner, avatar: "custom", updatedAt: "2" };
  save.mockResolvedValueOnce(withPhoto).mockRejectedValueOnce(new Error("busy"));
  const photo = { data: "eA==", address: "data:image/png;base64,eA==" };
  const saveAvatar = async () => ({ mime: "image/png", data: photo.data });
  const { door, shown, problems } = doorTo({ save, saveAvatar });

  const photographed = changePhoto(door, planner, photo, "");
  const form = { ...formOf(planner, []), name: "Organiser", avatar: "custom" };
  await saveAssistant(door, form, planner, photographed);
  expect(save.mock.lastCall?.[1]).toBe(withPhoto);
  expect(shown.map(({ name }) => name)).toEqual([
    "Planner",
    "Organiser",
    "Planner",
    "Organiser",
    "Planner",
  ]);
  expect(shown.at(-1)).toBe(withPhoto);
  expect(problems).toEqual(["local.assistants.saveFailed"]);
});
