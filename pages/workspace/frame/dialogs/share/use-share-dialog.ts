import type { ShareOptions, ShareRecord, ShareSettings } from "@zundra/protocol/records/shares";
import { useCallback, useEffect, useRef, useState } from "react";
import type { WorkspaceController } from "../../../store/workspace-controller.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { shareError } from "./share-errors.ts";
import {
  type ArtifactHint,
  firstShareForm,
  formAgain,
  formOfLink,
  type ShareForm,
  shareChoice,
  shareForm,
  type ShareMode,
  shareSettings,
} from "./share-form.ts";

/** How long a button says that a link was copied, in milliseconds. */
const copiedFor = 1800;

interface Shown {
  options: ShareOptions;
  form: ShareForm;
  /** Of each way to share, what the user had chosen before they looked at something else. */
  left?: Partial<Record<ShareMode, ShareForm>>;
}

const lookAt = ({ options, form: before, left }: Shown, form: ShareForm): Shown => ({
  options,
  form,
  left: { ...left, [before.mode]: before },
});

async function readOptions(
  { api }: Pick<WorkspaceController, "api">,
  chatId: string,
): Promise<ShareOptions> {
  const read = api?.shares?.options;
  if (!read) throw new Error("Nothing can be shared here.");
  return read(chatId);
}

/** The id of a link, or "active" for the one that is shown. */
function useCopiedLink(onFailure: () => void) {
  const [copied, setCopied] = useState<{ link: string }>();
  useEffect(() => {
    if (!copied) return undefined;
    const timer = setTimeout(() => setCopied(undefined), copiedFor);
    return () => clearTimeout(timer);
  }, [copied]);
  const copy = async (link: string, url: string) => {
    try {
      await navigator.clipboard.writeText(url);
      setCopied({ link });
    } catch {
      onFailure();
    }
  };
  return { copied: copied?.link, copy };
}

/** Also when there is none, for which nothing can have changed. */
const isThere = ({ shares }: ShareOptions, link: ShareRecord | undefined) =>
  !link || shares.some(({ id }) => id === link.id);

/** What was asked for may have been done although no answer came. */
function publishedMeanwhile(
  before: ShareOptions,
  now: ShareOptions,
  { kind, turnIds = [] }: ShareSettings,
  link: ShareRecord | undefined,
): ShareRecord | undefined {
  const known = new Map(before.shares.map(({ id, generation }) => [id, generation]));
  return now.shares.find((share) => {
    const isChanged = link
      ? share.id === link.id && share.generation !== known.get(share.id)
      : !known.has(share.id);
    return isChanged && share.kind === kind && String(share.turnIds) === String(turnIds);
  });
}

/** The links of a chat: reads them, makes and changes one, and takes it back. */
export function useShareDialog(chatId: string, hint: ArtifactHint | null) {
  const { store } = useWorkspace();
  const [shown, setShown] = useState<Shown>();
  const [attempt, setAttempt] = useState(0);
  const [failed, setFailed] = useState<number>();
  const [busy, setBusy] = useState(false);
  const running = useRef(false);
  /** The key of a text. */
  const [error, setError] = useState<string>();
  /** The last link was deleted. */
  const [isDeleted, setDeleted] = useState(false);
  const { copied, copy } = useCopiedLink(() => setError("share.copyFailed"));

  useEffect(() => {
    let isOpen = true;
    const read = async () => {
      const options = await readOptions(store, chatId).catch(() => undefined);
      if (!isOpen) return;
      if (options) setShown({ options, form: firstShareForm(options, hint) });
      else setFailed(attempt);
    };
    void read();
    return () => {
      isOpen = false;
    };
    // The hint belongs to the dialog, which is made anew for another one.
  }, [store, chatId, hint, attempt]);

  const act = async (work: (shown: Shown) => Promise<void>) => {
    if (running.current || !shown) return;
    running.current = true;
    setBusy(true);
    setError(undefined);
    setDeleted(false);
    try {
      await work(shown);
    } finally {
      running.current = false;
      setBusy(false);
    }
  };

  /** The links as they are now; nothing if they can't be read, which the user is told. */
  const readAgain = async () => {
    try {
      return await readOptions(store, chatId);
    } catch {
      setError("local.share.stateUnknown");
      return undefined;
    }
  };

  const show = (shown: Omit<Shown, "left">) => setShown((before) => ({ ...before, ...shown }));

  const showLink = async ({ options }: Shown, link: ShareRecord, isNew: boolean) => {
    const others = options.shares.filter(({ id }) => id !== link.id);
    // The link is made, whether or not it can be read again.
    const now = await readOptions(store, chatId).catch(() => {
      return { ...options, shares: [...others, link] };
    });
    const newest = now.shares.find(({ id }) => id === link.id) ?? link;
    show({ options: now, form: formOfLink(now, newest) });
    if (isNew) await copy("active", newest.url);
  };

  const publish = () =>
    act(async (before) => {
      const { options, form } = before;
      const { link } = form;
      const settings = shareSettings(form, shareChoice(options, form), Date.now());
      try {
        const made = await store.api?.shares?.publish?.(chatId, settings, link ?? null);
        if (made) await showLink(before, made, !link);
      } catch (failure) {
        const known = shareError(failure);
        if (known && !known.outdated) {
          setError(known.text);
          if (known.needsReview) show({ options, form: { ...form, needsReview: true } });
          return;
        }
        const now = await readAgain();
        if (!now) return;
        const made = known ? undefined : publishedMeanwhile(options, now, settings, link);
        if (made) {
          await showLink({ options: now, form }, made, !link);
          return;
        }
        // What leaves with the next attempt is what the user has ticked.
        const isLinkOther = known?.outdated === "link" || !isThere(now, link);
        show({ options: now, form: isLinkOther ? formAgain(now, form) : form });
        setError(known?.text ?? "share.publishFailed");
      }
    });

  const revoke = () =>
    act(async ({ options, form }) => {
      const { link, mode } = form;
      const without = {
        ...options,
        shares: options.shares.filter(({ id }) => id !== link?.id),
      };
      let hasFailed = false;
      try {
        const take = store.api?.shares?.revoke;
        if (!take || !link) throw new Error("No link can be taken back here.");
        await take(link.id);
      } catch {
        hasFailed = true;
      }
      const now = hasFailed
        ? await readAgain()
        : await readOptions(store, chatId).catch(() => without);
      if (!now) return;
      if (hasFailed && isThere(now, link)) {
        show({ options: now, form });
        setError("share.revokeFailed");
        return;
      }
      setDeleted(true);
      const other = now.shares.find(({ kind }) => kind === mode);
      show({ options: now, form: other ? formOfLink(now, other) : formAgain(now, form) });
    });

  const chooseMode = (mode: ShareMode) => {
    setError(undefined);
    setShown((now) => {
      if (!now || now.form.mode === mode) return now;
      const { options, left } = now;
      const earlier = left?.[mode];
      return lookAt(now, earlier ? formAgain(options, earlier) : shareForm(options, mode));
    });
  };

  // The same at each drawing, so that thousands of messages stand still.
  const change = useCallback(
    (how: (form: ShareForm) => Partial<ShareForm>) =>
      setShown((now) => now && { ...now, form: { ...now.form, ...how(now.form) } }),
    [],
  );

  return {
    shown,
    busy,
    isDeleted,
    error: shown ? error : failed === attempt ? "share.loadFailed" : undefined,
    setError,
    retry: () => setAttempt(attempt + 1),
    show: (form: ShareForm) => {
      setError(undefined);
      setShown((now) => now && lookAt(now, form));
    },
    change,
    chooseMode,
    publish,
    revoke,
    copied,
    copy,
  };
}
