import type { PluginContents } from "@zundra/protocol/records/extensions";
import { PromptDialog } from "../../kit/prompt-dialog.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { LeftOut, PluginBrings } from "./plugin-brings.tsx";
import { useOwnWords } from "./use-own-words.ts";

export interface PluginToInstall {
  title: string;
  name: string;
  marketplacePath: string;
  brings: PluginContents;
  /** It is copied from a place that may change. */
  isCopied: boolean;
}

interface InstallDialogProps {
  plugin: PluginToInstall;
  close: () => void;
}

/** Shows all that a plugin brings before anything of it is there. */
export function InstallDialog({ plugin, close }: InstallDialogProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const inOwnWords = useOwnWords();
  const { title, name, marketplacePath, brings, isCopied } = plugin;
  const submit = () =>
    inOwnWords(async () => {
      try {
        await store.api?.extensions?.installPlugin?.(name, marketplacePath);
      } finally {
        // Should it bring something else by now, that shows here.
        await store.extensions.load("new");
      }
    });
  return (
    <PromptDialog
      close={close}
      options={{
        title: t("local.plugin.install", { name: title }),
        message: t("local.plugin.brings"),
        confirm: t("common.install"),
        submit,
        content: (
          <>
            <PluginBrings contents={brings} />
            {isCopied && (
              <div className="settings-note">
                <LeftOut contents={brings} />
                <p>{t("local.plugin.copied")}</p>
              </div>
            )}
          </>
        ),
      }}
    />
  );
}
