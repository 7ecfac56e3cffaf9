import { IconButton } from "../../kit/icon-button.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { useCopied } from "../copy-button.tsx";
import { copyImageToClipboard } from "./image-clipboard.ts";

interface CopyImageButtonProps {
  chatId: string;
  /** Where the picture is now, as it is shown. */
  getAddress: () => string;
  className?: string | undefined;
}

/** Copies a picture. One that its website lets nobody read comes through the program. */
export function CopyImageButton({ chatId, getAddress, className }: CopyImageButtonProps) {
  const { t } = useTranslation();
  const { api } = useWorkspace().store;
  const [copied, copy] = useCopied(() => {
    const address = getAddress();
    const load = api?.chats?.image;
    const canLoad = load !== undefined && /^https:/i.test(address);
    return copyImageToClipboard(address, canLoad ? () => load(chatId, address) : undefined);
  });
  return (
    <IconButton
      icon={copied ? "check" : "copy"}
      className={className}
      label={t(copied ? "turn.copiedImage" : "turn.copyImage")}
      onClick={copy}
    />
  );
}
