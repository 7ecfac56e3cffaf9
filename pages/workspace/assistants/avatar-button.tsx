import type { PersonalBot } from "@zundra/protocol/records/assistants";
import type { ComponentProps } from "react";
import { useAssistants } from "../kit/assistants/assistants-context.ts";
import { Icon } from "../kit/icons/icon.tsx";
import "./avatar-button.css";
import { AssistantAvatar } from "./portrait-avatar.tsx";

/** A face that can be changed. */
export function AvatarButton({ children, className = "", ...rest }: ComponentProps<"button">) {
  return (
    <button {...rest} type="button" className={`avatar-button ${className}`.trim()}>
      {children}
      <span className="avatar-edit">
        <Icon name="pencil" />
      </span>
    </button>
  );
}

interface ProfileButtonProps extends Pick<ComponentProps<"button">, "className" | "style"> {
  label: string;
  bot: PersonalBot;
  avatar: string | null;
  size: number;
}

/** Leads from an assistant's face to its editor. */
export function ProfileButton({ label, bot, avatar, size, ...rest }: ProfileButtonProps) {
  const { avatars, openEditor } = useAssistants();
  return (
    <AvatarButton
      {...rest}
      aria-label={label}
      data-tooltip={label}
      onClick={() => openEditor(bot, "general")}
    >
      <AssistantAvatar
        name={bot.name}
        roleKind={bot.roleKind}
        avatar={avatar}
        size={size}
        visualCenter
        pending={bot.avatar === "custom" && !avatars[bot.id]}
      />
    </AvatarButton>
  );
}
