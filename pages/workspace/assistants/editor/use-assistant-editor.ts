import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { useMemo, useRef, useState } from "react";
import {
  type EditorTab,
  useAssistants,
  usePersonalBotsApi,
} from "../../kit/assistants/assistants-context.ts";
import { assistantErrorText } from "../../facts/errors/assistant-error-text.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { type AssistantForm, formOf, isChanged } from "./assistant-form.ts";
import {
  changePhoto,
  createAssistant,
  type EditorDoor,
  generatePortrait,
  orderOf,
  saveAssistant,
} from "./editor-saving.ts";
import { readPhoto } from "./read-photo.ts";
import { unsavedForm } from "./unsaved-forms.ts";

/** What saving needs, for as long as the account stays. */
function useDoor(): EditorDoor {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const api = usePersonalBotsApi();
  const { upsertBotOptimistic: show, setAvatarUrl: setPhoto, refresh } = useAssistants();
  return useMemo(() => {
    const uidNow = () => store.getSnapshot().identity.user?.uid;
    const uid = uidNow();
    return {
      api: api ?? {},
      show,
      setPhoto,
      refresh,
      textOf: (error) => assistantErrorText(error, t),
      tell: (problem) => {
        if (uidNow() === uid) store.setNotice(t(problem), true);
      },
    };
  }, [store, t, api, show, setPhoto, refresh]);
}

/** The editor's form, and what its buttons do. */
export function useAssistantEditor(target: PersonalBot | "new", firstTab: EditorTab) {
  const { store } = useWorkspace();
  const { bots, archivedBots, avatars, openEditor, openChat } = useAssistants();
  const door = useDoor();
  const [tab, setTab] = useState(firstTab);
  const [unsaved] = useState(() =>
    unsavedForm(store.getSnapshot().identity.user?.uid, target === "new" ? target : target.id),
  );
  const [form, setForm] = useState(() => ({
    ...formOf(target, bots),
    ...unsaved.get().changes,
  }));
  const [error, setError] = useState("");
  const [busy, setBusy] = useState(false);
  const [latest, setLatest] = useState(target);
  /** A photo or portrait that is being saved; whatever is saved next builds on it. */
  const saving = useRef<Promise<PersonalBot>>(undefined);

  const change = (patch: Partial<AssistantForm>) => {
    unsaved.change(patch);
    setForm((before) => ({ ...before, ...patch }));
  };
  /** What was written stays for the next time. */
  const close = () => openEditor(null);
  const cancel = () => {
    unsaved.forget();
    close();
  };
  const runBusy = async (work: () => Promise<unknown>, fallback: string) => {
    setBusy(true);
    setError("");
    try {
      await work();
    } catch (failure) {
      setError(door.textOf(failure) || fallback);
    } finally {
      setBusy(false);
    }
  };

  const choosePhoto = async (file: File) => {
    if (busy) return;
    setError("");
    const photo = await readPhoto(file).catch((failure: unknown) => {
      setError(door.textOf(failure) || "local.assistants.photoFailed");
      return undefined;
    });
    if (!photo) return;
    if (latest === "new") {
      change({ photo, avatar: "custom", description: "" });
      return;
    }
    const { avatar } = form;
    change({ avatar: "custom" });
    const saved = changePhoto(door, latest, photo, avatars[latest.id] ?? "");
    saving.current = saved;
    const now = await saved;
    setLatest(now);
    // Taken back, since it couldn't be saved.
    if (now === latest) change({ avatar });
  };

  const generate = async () => {
    if (busy || latest === "new" || !form.description.trim()) return;
    await runBusy(async () => {
      const base = (await saving.current) ?? latest;
      const saved = await generatePortrait(door, base, form.description);
      setLatest(saved);
      change({ avatar: "custom", description: "" });
    }, "local.assistants.portraitFailed");
  };

  const submit = async () => {
    if (busy) return;
    if (!form.name.trim()) {
      setTab("general");
      setError("local.assistants.nameMissing");
      return;
    }
    if (latest === "new") {
      const taken = [...bots, ...archivedBots].map(({ slug }) => slug);
      const { order = orderOf(form, taken) } = unsaved.get();
      setBusy(true);
      setError("");
      try {
        const made = await createAssistant(door, form, { order, keep: unsaved.order });
        cancel();
        void openChat(made.primaryChatId);
        void door.refresh();
      } catch {
        setError("local.assistants.saveFailed");
        setBusy(false);
      }
      return;
    }
    close();
    const { primaryChatId } = latest;
    if (store.getSnapshot().selected !== primaryChatId) void openChat(primaryChatId);
    const earlier = saving.current ?? Promise.resolve(latest);
    const written = unsaved.get();
    const isSaved = await saveAssistant(door, form, latest, earlier);
    // The editor may have been opened again meanwhile, and more been written.
    if (isSaved && unsaved.get() === written) unsaved.forget();
  };

  return {
    tab,
    setTab,
    form,
    change,
    error,
    busy,
    latest,
    hasChanges: isChanged(form, latest),
    close,
    cancel,
    choosePhoto,
    generate,
    submit,
  };
}
