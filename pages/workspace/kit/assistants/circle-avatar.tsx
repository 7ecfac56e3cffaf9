import type { PersonalBot } from "@zundra/protocol/records/assistants";
import type { CSSProperties } from "react";
import { avatarKind, portraitOf, portraitPicture } from "./portraits.ts";
import "./avatars.css";

interface CircleAvatarProps {
  bot: Pick<PersonalBot, "id" | "name" | "avatar" | "roleKind">;
  /** Address of the picture; without one, the assistant's portrait. */
  avatar?: string | null | undefined;
  size?: number;
  /** The photo is on its way. */
  pending?: boolean;
  className?: string;
}

/** The small face beside an assistant's name. */
export function AssistantCircleAvatar({
  bot,
  avatar,
  size = 36,
  pending = false,
  className = "",
}: CircleAvatarProps) {
  return (
    <span
      className={`assistant-circle is-framing-${avatarKind(bot)} ${className}`.trimEnd()}
      style={{ "--assistant-circle-size": `${size}px` } as CSSProperties}
      aria-hidden="true"
    >
      {!pending && (
        <img src={avatar || portraitPicture(portraitOf(bot))} alt={bot.name} draggable={false} />
      )}
    </span>
  );
}
