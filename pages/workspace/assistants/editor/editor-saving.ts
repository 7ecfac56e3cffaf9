import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { isRecord } from "@zundra/protocol/values";
import type { PersonalBotsApi } from "../../store/assistants/personal-bots-api.ts";
import { photoAddress } from "../custom-photos.ts";
import { type AssistantForm, changedSettings, newSettings } from "./assistant-form.ts";
import type { ReadPhoto } from "./read-photo.ts";
import { withRandomEnd } from "./slug.ts";
import type { Order } from "./unsaved-forms.ts";

type Api = Partial<PersonalBotsApi>;

/** What saving shows of itself. Nothing of it happens any more once the account has left. */
export interface EditorDoor {
  api: Api;
  show: (bot: PersonalBot) => void;
  /** "" for no photo. */
  setPhoto: (botId: string, address: string) => void;
  /** Takes a key of the catalogue, or a text for the user. */
  tell: (problem: string) => void;
  /** What a failure says for the user, if anything. */
  textOf: (error: unknown) => string;
  /** Reads all assistants anew. */
  refresh: () => Promise<void>;
}

const save = (api: Api, ...asked: Parameters<PersonalBotsApi["save"]>): Promise<PersonalBot> => {
  if (!api.save) throw new Error("Assistants can't be changed here.");
  return api.save(...asked);
};

const isSlugTaken = (error: unknown) => isRecord(error) && error.code === "bot_slug_taken";

export const orderOf = (form: AssistantForm, taken: readonly string[]): Order => ({
  settings: newSettings(form, taken),
  key: crypto.randomUUID(),
});

interface OrderOptions {
  order: Order;
  /** Keeps what was asked for, in case that no answer comes. */
  keep: (order: Order) => void;
}

/** Makes an assistant. Its face may follow later. */
export async function createAssistant(
  { api, show, setPhoto, tell }: EditorDoor,
  form: AssistantForm,
  { order, keep }: OrderOptions,
): Promise<PersonalBot> {
  const make = (asked: Order) => {
    keep(asked);
    return save(api, asked.settings, undefined, asked.key);
  };
  const { settings } = order;
  const bot = await make(order).catch((error: unknown) => {
    if (!isSlugTaken(error)) throw error;
    const slug = withRandomEnd(settings.slug ?? "");
    return make({ settings: { ...settings, slug }, key: crypto.randomUUID() });
  });
  show(bot);
  const { photo, description } = form;
  if (photo) setPhoto(bot.id, photo.address);
  const giveFace = async () => {
    const face = photo
      ? await api.saveAvatar?.(bot.id, photo.data)
      : await api.generateAvatar?.(bot.id, description.trim());
    setPhoto(bot.id, photoAddress(face));
  };
  if (photo || description.trim()) {
    giveFace().catch(() => tell("local.assistants.faceFailed"));
  }
  return bot;
}

/** Shows the changes at once, and takes them back when they can't be saved. Tells whether they were. */
export async function saveAssistant(
  { api, show, tell, refresh }: EditorDoor,
  form: AssistantForm,
  bot: PersonalBot,
  /** Whatever was being saved before, with what came of it. */
  earlier: Promise<PersonalBot>,
): Promise<boolean> {
  const settings = changedSettings(form, bot);
  show({ ...bot, ...settings });
  const base = await earlier;
  if (base !== bot) show({ ...base, ...settings });
  try {
    show(await save(api, settings, base));
    return true;
  } catch {
    show(base);
    tell("local.assistants.saveFailed");
    // It may have been changed elsewhere, and then nobody could ever save it here.
    await refresh();
    return false;
  }
}

/** Gives an assistant that there is already the user's photo. Resolves with the newest record of it, also on failure. */
export async function changePhoto(
  { api, show, setPhoto, tell, textOf }: EditorDoor,
  bot: PersonalBot,
  photo: ReadPhoto,
  /** The address of the photo that there was, or "". */
  before: string,
): Promise<PersonalBot> {
  setPhoto(bot.id, photo.address);
  show({ ...bot, avatar: "custom" });
  try {
    const stored = await api.saveAvatar?.(bot.id, photo.data);
    const saved = await save(api, { avatar: "custom" }, bot);
    setPhoto(bot.id, photoAddress(stored));
    show(saved);
    return saved;
  } catch (error) {
    setPhoto(bot.id, before);
    show(bot);
    tell(textOf(error) || "local.assistants.photoFailed");
    return bot;
  }
}

/** Has a portrait made. Rejects when that fails. */
export async function generatePortrait(
  { api, show, setPhoto }: EditorDoor,
  bot: PersonalBot,
  description: string,
): Promise<PersonalBot> {
  const made = await api.generateAvatar?.(bot.id, description.trim());
  const address = photoAddress(made);
  const saved = await save(api, { avatar: "custom" }, bot);
  setPhoto(bot.id, address);
  show(saved);
  return saved;
}
