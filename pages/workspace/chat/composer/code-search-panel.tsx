import type { CodeSearchResult } from "@zundra/protocol/records/files";
import { useCallback, useState } from "react";
import { assistantErrorText } from "../../facts/errors/assistant-error-text.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import { ComposerPanel } from "./composer-panel.tsx";
import { useAnswer } from "./use-answer.ts";
import "./code-search.css";

/** Milliseconds without a key before the search begins. */
const typingPause = 150;

function Results({ chatId, result }: { chatId: string; result: CodeSearchResult }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { matches, filesSearched, partial } = result;
  const counts = `${matches.length} ${t("ui.2b082ff09bf8")} ${filesSearched} ${t("ui.3d7db37d08f9")}`;
  return (
    <>
      <output>{counts + (partial ? t("ui.888020d1435c") : "")}</output>
      {matches.length > 0 && (
        <div className="panel-list">
          {matches.map(({ path, relativePath, line, text }) => (
            <button
              key={`${path}:${line}`}
              type="button"
              className="panel-row code-match"
              onClick={() =>
                void store.canvas.openCanvasFile(chatId, path, {
                  lineRange: { start: line, end: line },
                  viewMode: "code",
                })
              }
            >
              <code dir="ltr">{text.trim()}</code>
              <span dir="ltr">{`${relativePath} · L${line}`}</span>
            </button>
          ))}
        </div>
      )}
    </>
  );
}

function CodeSearch({ first }: { first: string }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const chatId = useWorkspaceValue(({ chat }) => chat?.id ?? "");
  const [query, setQuery] = useState(first);
  const [isRegex, setRegex] = useState(false);
  const search = store.api?.codeSearch?.query;
  const isWanted = search !== undefined && chatId !== "" && query.trim() !== "";
  const ask = useCallback(
    async () => search?.(chatId, query, isRegex),
    [search, chatId, query, isRegex],
  );
  const { answer: result, error, isAsking } = useAnswer(isWanted ? ask : undefined, typingPause);
  return (
    <ComposerPanel
      title={t("ui.c3386867cbb1")}
      closeLabel={t("ui.22b261c2c2fa")}
      onClose={store.ui.closeCodeSearch}
    >
      <div className="code-search">
        <input
          className="input"
          ref={takeFocus}
          aria-label={t("ui.c3386867cbb1")}
          placeholder={t("ui.93e7d8c3994f")}
          value={query}
          onChange={(event) => setQuery(event.target.value)}
          onKeyDown={(event) => {
            if (event.key === "Escape" && !event.nativeEvent.isComposing)
              store.ui.closeCodeSearch();
          }}
        />
        <label className="choice">
          <input
            type="checkbox"
            checked={isRegex}
            onChange={(event) => setRegex(event.target.checked)}
          />
          <span>Regex</span>
        </label>
      </div>
      {isAsking && !result && <output>{t("search.searching")}</output>}
      {error !== undefined && <p role="alert">{assistantErrorText(error, t)}</p>}
      {result && <Results chatId={chatId} result={result} />}
    </ComposerPanel>
  );
}

const takeFocus = (field: HTMLElement | null) => field?.focus({ preventScroll: true });

/** Finds text in the folders of the open chat. */
export function CodeSearchPanel() {
  const isOpen = useWorkspaceValue(({ codeSearchOpen }) => codeSearchOpen === true);
  const query = useWorkspaceValue(({ codeSearchQuery = "" }) => codeSearchQuery);
  return isOpen ? <CodeSearch key={query} first={query} /> : null;
}
