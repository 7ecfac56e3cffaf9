import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { useAssistants } from "./assistants-context.ts";
import { AssistantCircleAvatar } from "./circle-avatar.tsx";
import { assistantAvatarSrc } from "./portraits.ts";

/** An assistant's face as the user chose it; while a photo is on its way, its place. */
export function AssistantFace({ bot, size }: { bot: PersonalBot; size: number }) {
  const { avatars } = useAssistants();
  return (
    <AssistantCircleAvatar
      bot={bot}
      avatar={assistantAvatarSrc(bot, avatars)}
      size={size}
      pending={bot.avatar === "custom" && !avatars[bot.id]}
    />
  );
}
