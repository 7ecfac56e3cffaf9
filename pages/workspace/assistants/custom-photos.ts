import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { useCallback, useEffect, useRef, useState } from "react";
import { portraitOf, portraitPicture } from "../kit/assistants/portraits.ts";
import type { AssistantPhoto, PersonalBotsApi } from "../store/assistants/personal-bots-api.ts";
import { loadPicture } from "./load-picture.ts";
import { decodeAvatarProfile } from "./portrait-framing.ts";

type Photos = Readonly<Record<string, string>>;

const none: Photos = {};

export function photoAddress(photo: AssistantPhoto | undefined): string {
  if (!photo?.data || !photo.mime) throw new Error("The assistant has no photo.");
  return `data:${photo.mime};base64,${photo.data}`;
}

interface CustomPhotosOptions {
  api: Partial<PersonalBotsApi> | undefined;
  uid: string | undefined;
  lists: { bots: readonly PersonalBot[]; archivedBots: readonly PersonalBot[] };
}

/** Addresses of the user's own photos, by the assistant's id; each is fetched once for an account. */
export function useCustomPhotos({ api, uid, lists }: CustomPhotosOptions) {
  const [known, setKnown] = useState({ uid, photos: none });
  const asked = useRef({ uid, ids: new Set<string>() });

  const change = useCallback(
    (next: (photos: Photos) => Photos) =>
      setKnown((before) => ({ uid, photos: next(before.uid === uid ? before.photos : none) })),
    [uid],
  );
  const setAvatarUrl = useCallback(
    (id: string, address: string) =>
      change(({ [id]: _old, ...others }) => (address ? { ...others, [id]: address } : others)),
    [change],
  );

  const { bots, archivedBots } = lists;
  useEffect(() => {
    if (asked.current.uid !== uid) asked.current = { uid, ids: new Set() };
    const { current } = asked;
    const fetchPhoto = async (bot: PersonalBot) => {
      let address = portraitPicture(portraitOf(bot));
      try {
        const photo = photoAddress(await api?.avatar?.(bot.id));
        await loadPicture(photo);
        await decodeAvatarProfile(photo);
        address = photo;
      } catch {
        // The portrait stands for a photo that can't be shown.
      }
      if (asked.current === current) change((photos) => ({ [bot.id]: address, ...photos }));
    };
    for (const bot of [...bots, ...archivedBots]) {
      if (bot.avatar !== "custom") {
        decodeAvatarProfile(portraitPicture(portraitOf(bot))).catch(() => undefined);
      } else if (!current.ids.has(bot.id)) {
        current.ids.add(bot.id);
        void fetchPhoto(bot);
      }
    }
  }, [api, uid, bots, archivedBots, change]);

  return { avatars: known.uid === uid ? known.photos : none, setAvatarUrl };
}
