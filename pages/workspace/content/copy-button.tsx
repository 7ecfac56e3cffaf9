import { useEffect, useState } from "react";
import { IconButton } from "../kit/icon-button.tsx";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";

/** How long a button shows that something was copied, in milliseconds. */
const copiedFor = 1600;

/** Does something that copies; true for a while after it has worked. Without `onFailure`, failures become notices. */
export function useCopied(
  copy: () => Promise<unknown>,
  onFailure?: (error: unknown) => void,
): [copied: boolean, run: () => void] {
  const { store } = useWorkspace();
  const [times, setTimes] = useState(0);
  useEffect(() => {
    if (times === 0) return undefined;
    const timer = setTimeout(() => setTimes(0), copiedFor);
    return () => clearTimeout(timer);
  }, [times]);
  const run = () =>
    void copy().then(() => setTimes((count) => count + 1), onFailure ?? store.notices.notifyError);
  return [times > 0, run];
}

interface CopyButtonProps {
  text?: string | undefined;
  /** Asked at the click, in place of `text`. */
  getText?: (() => string | Promise<string>) | undefined;
  code?: boolean | undefined;
  labelKey?: string | undefined;
}

export function CopyButton({ text = "", getText, code = false, labelKey }: CopyButtonProps) {
  const { t } = useTranslation();
  const [copied, copy] = useCopied(async () =>
    navigator.clipboard.writeText(await (getText?.() ?? text)),
  );
  const label = labelKey ?? (code ? "turn.copyCode" : "turn.copy");
  return (
    <IconButton
      icon={copied ? "check" : "copy"}
      label={t(copied ? "common.copied" : label)}
      onClick={copy}
    />
  );
}
