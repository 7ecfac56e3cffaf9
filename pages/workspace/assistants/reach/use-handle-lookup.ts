import { useEffect, useState } from "react";
import type { PersonalBotsApi } from "../../store/assistants/personal-bots-api.ts";

/** Nobody is asked while somebody types, in milliseconds. */
const typingPause = 250;

/** A wished address; before anybody has typed, the service proposes one. */
interface Question {
  handle?: string;
}

interface Answer {
  question: Question;
  /** Nothing when nobody could tell. */
  lookup?: Awaited<ReturnType<PersonalBotsApi["inboxHandle"]>>;
}

/** Whether the wished address can still be had. `onAddress` hears of one that the account has already. */
export function useHandleLookup(
  inboxHandle: PersonalBotsApi["inboxHandle"] | undefined,
  onAddress: (address: string) => void,
) {
  const [question, setQuestion] = useState<Question>({});
  const [answer, setAnswer] = useState<Answer>();

  useEffect(() => {
    const { handle } = question;
    if (!inboxHandle || handle === "") return undefined;
    let isWanted = true;
    const ask = async () => {
      const lookup = await inboxHandle(handle).catch(() => undefined);
      if (!isWanted) return;
      if (lookup?.address) onAddress(lookup.address);
      else setAnswer({ question, ...(lookup && { lookup }) });
    };
    const timer = setTimeout(() => void ask(), handle === undefined ? 0 : typingPause);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [inboxHandle, onAddress, question]);

  const known = answer?.question === question ? answer : undefined;
  const handle = question.handle ?? known?.lookup?.handle ?? "";
  const isAbout = known?.lookup?.handle === handle;
  return {
    handle,
    wish: (wished: string) => setQuestion({ handle: wished.toLowerCase() }),
    isFree: handle !== "" && isAbout && known.lookup?.available === true,
    isTaken: isAbout && known.lookup?.available === false,
    hasFailed: known !== undefined && !known.lookup,
    isLooking: question.handle !== "" && !known,
    retry: () => setQuestion({ ...question }),
  };
}
