import { useContext } from "react";
import type { MouseEvent } from "react";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { ProseContext } from "../markdown/prose.ts";
import type { TimestampTarget } from "../markdown/timestamps.ts";

/** The player that a text speaks of: the last one above the button, or the only one. */
function playerFor(button: Element, { embed }: TimestampTarget): HTMLElement | undefined {
  const prose = button.closest(".assistant-prose") ?? button.closest(".markdown");
  const cards = [...(prose?.querySelectorAll<HTMLElement>("[data-media-key]") ?? [])].filter(
    (card) => card.dataset.mediaKey === embed.key,
  );
  const isAbove = (card: Element) =>
    Boolean(button.compareDocumentPosition(card) & Node.DOCUMENT_POSITION_PRECEDING);
  return cards.findLast(isAbove) ?? (cards.length === 1 ? cards[0] : undefined);
}

const leastRoomAbove = 16;

/** Brings the player to the middle of the conversation, unless it can be seen. */
function showPlayer(player: Element): void {
  const view = player.closest(".conversation");
  if (!view) return;
  const [around, card] = [view.getBoundingClientRect(), player.getBoundingClientRect()];
  if (card.top >= around.top && card.bottom <= around.bottom) return;
  const room = Math.max(leastRoomAbove, (around.height - card.height) / 2);
  const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
  view.scrollBy({ top: card.top - around.top - room, behavior: isCalm ? "auto" : "smooth" });
}

/** The page of a film at a moment of it. */
function addressAt({ embed, start }: TimestampTarget): string {
  const address = new URL(embed.url);
  if (embed.platform === "vimeo") address.hash = `t=${start}s`;
  else address.searchParams.set(embed.platform === "dailymotion" ? "start" : "t", String(start));
  return address.href;
}

/** "3:20": moves the player above it there. */
export function TimestampLink({ target }: { target: TimestampTarget }) {
  const { t } = useTranslation();
  const { open } = useContext(ProseContext);
  const label = t("media.jumpToTimestamp", { time: target.from });

  const jump = ({ currentTarget }: MouseEvent) => {
    const player = playerFor(currentTarget, target);
    if (!player) {
      open(addressAt(target));
      return;
    }
    player.dispatchEvent(
      new CustomEvent("zundra:media-seek", { detail: { seconds: target.start } }),
    );
    showPlayer(player);
  };

  return (
    <button
      type="button"
      className={target.to ? "media-timestamp is-range" : "media-timestamp"}
      aria-label={label}
      data-tooltip={label}
      onClick={jump}
    >
      <Icon name="clock" />
      {target.from}
      {target.to && `–${target.to}`}
    </button>
  );
}
