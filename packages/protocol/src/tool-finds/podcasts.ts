import { firstText, recordsIn } from "../values.ts";

/** What one of the voices says. */
export type PodcastTurn = {
  speaker: string;
  text: string;
};

/** A conversation that was written and spoken. */
export type Podcast = {
  title: string;
  /** The file with its sound. */
  audioPath: string;
  turns: readonly PodcastTurn[];
};

/** A podcast, also where others have made it, who have names of their own for some facts. */
export function podcastOf(made: Record<string, unknown>): Podcast {
  const turns = [made.turns, made.transcript, made.dialogue].find(Array.isArray);
  return {
    title: firstText([made.title, made.topic]),
    audioPath: firstText([made.audioPath, made.path]),
    turns: recordsIn(turns).map(({ speaker, text }) => ({
      speaker: firstText([speaker]),
      text: firstText([text]),
    })),
  };
}
