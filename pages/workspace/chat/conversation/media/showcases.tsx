import { pathBaseName } from "@zundra/protocol/paths";
import { podcastOf } from "@zundra/protocol/tool-finds/podcasts";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { isChart, isPodcast } from "../../activity/media/media-result.ts";
import type { MediaResult } from "../../activity/media/media-result.ts";
import { RichMediaStack } from "../../activity/media/rich-media-stack.tsx";
import { useChatFacts } from "../chat-facts.ts";
import { useFollowBottom } from "../follow-bottom.ts";

/** What a tool made or found that is more than a step: a chart, a podcast, a document. */
export interface Showcase {
  /** That of the tool's item. */
  id: string;
  payload: MediaResult;
}

/** The file in which a showcase was saved; "" for one that has none. */
export function showcasePath({ payload }: Showcase): string {
  if (isChart(payload)) return firstText([payload.htmlPath]);
  return isPodcast(payload) ? podcastOf(payload).audioPath : "";
}

/** Those that no answer names, and that would go away with the steps. */
export const unnamedShowcases = (
  showcases: readonly Showcase[],
  answers: readonly string[],
): readonly Showcase[] =>
  showcases.filter((showcase) => {
    const name = pathBaseName(showcasePath(showcase));
    return name === "" || !answers.some((text) => text.includes(name));
  });

export function Showcases({ showcases }: { showcases: readonly Showcase[] }) {
  const { id: chatId } = useChatFacts();
  const followBottom = useFollowBottom();
  return showcases.map(({ id, payload }) => (
    <div key={id} className="turn-rich-showcase" data-showcase-for={id}>
      <RichMediaStack
        payload={payload}
        chatId={chatId}
        toolItemId={id}
        onImageLoad={followBottom}
      />
    </div>
  ));
}
