import { useState } from "react";
import { PromptDialog } from "../../kit/prompt-dialog.tsx";
import { useTranslation } from "../../store/language.tsx";
import { isWebClient } from "../../store/page/is-web-client.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { useOwnWords } from "./use-own-words.ts";

/** Adds a place that offers plugins: a repository, or a folder of this computer. */
export function MarketplaceDialog({ close }: { close: () => void }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const inOwnWords = useOwnWords();
  const isWeb = isWebClient(store);
  const [address, setAddress] = useState("");
  const add = (source?: string) =>
    inOwnWords(async () => {
      const wasAdded = await store.api?.extensions?.addMarketplace?.(source);
      if (wasAdded) await store.extensions.load();
      return wasAdded === true;
    });
  return (
    <PromptDialog
      close={close}
      options={{
        title: t("plugins.marketplaceDialogTitle"),
        message: t(isWeb ? "plugins.marketplaceWebDialogBody" : "plugins.marketplaceDialogBody"),
        confirm: t("tools.addMarketplace"),
        submit: () => add(address.trim()),
        // A server may take minutes to answer.
        cancel: () => void store.api?.extensions?.cancelMarketplace?.(address.trim()),
        isIncomplete: !address.trim(),
        ...(!isWeb && {
          other: { icon: "folder", label: t("plugins.chooseFolder"), act: () => add() },
        }),
        content: (
          <label className="prompt-field">
            <span>{t("plugins.marketplaceUrl")}</span>
            <input
              data-autofocus
              className="input code-input"
              dir="ltr"
              value={address}
              placeholder={t("plugins.marketplaceUrlPlaceholder")}
              autoComplete="off"
              spellCheck={false}
              onChange={(event) => setAddress(event.target.value)}
            />
          </label>
        ),
      }}
    />
  );
}
