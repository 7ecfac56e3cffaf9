import type {
  ManagedToolServer,
  ToolServerInput,
  WaitingServer,
} from "@zundra/protocol/records/extensions";
import { type ReactNode, useState } from "react";
import { PromptDialog } from "../../kit/prompt-dialog.tsx";
import { useTranslation } from "../../store/language.tsx";
import { isWebClient } from "../../store/page/is-web-client.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { linesOf, parseArguments, parseEnvLines, parseHeaderLines } from "./server-lines.ts";
import { useOwnWords } from "./use-own-words.ts";

interface ServerDialogProps {
  /** The one to change; its variables and headers stay unless others are given. */
  server?: ManagedToolServer | undefined;
  /** One of a plugin's, with places that the user is to fill. */
  waiting?: WaitingServer | undefined;
  close: () => void;
}

/** Adds a tool server, or changes one. What is typed tells whether it runs here. */
export function McpServerDialog({ server, waiting, close }: ServerDialogProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const inOwnWords = useOwnWords();
  const known = server ?? waiting;
  const [texts, setTexts] = useState({
    name: known?.name ?? "",
    target: known?.url ?? known?.command ?? "",
    args: known?.args?.join("\n") ?? "",
    env: linesOf(waiting?.env, "="),
    headers: linesOf(waiting?.headers, ": "),
  });
  const field = (name: keyof typeof texts) => ({
    value: texts[name],
    onChange: (value: string) => setTexts({ ...texts, [name]: value }),
  });
  const isWeb = isWebClient(store);
  const isAddress = texts.target.trim().startsWith("https://");
  const isRemote = isWeb || isAddress;
  const keptHint = (key: string, names: readonly string[] = [], otherwise: string) =>
    names.length > 0 ? t(key, { keys: names.join(", ") }) : t(otherwise);

  const submit = () =>
    inOwnWords(async () => {
      await store.api?.extensions?.addMcp?.(specification());
      await store.extensions.load("new");
    });

  const specification = (): ToolServerInput => {
    const [name, target] = [texts.name.trim(), texts.target.trim()];
    const others = store.getSnapshot().extensions?.managedMcp ?? [];
    if (!server && others.some((other) => other.name === name && !other.isOffered)) {
      throw new Error(t("local.dialog.taken", { name }));
    }
    if (isRemote && !isAddress) throw new Error(t("error.mcpHttps"));
    const own = isRemote ? texts.headers : texts.env;
    const given = own.trim() ? (isRemote ? parseHeaderLines(own) : parseEnvLines(own)) : {};
    if (!given) throw new Error(t(isRemote ? "mcp.headersInvalid" : "mcp.envInvalid"));
    const open = waiting?.needs.filter((place) =>
      [target, texts.args, own].some((text) => text.includes(`\${${place}}`)),
    );
    if (open?.length) throw new Error(t("local.plugin.needs", { names: open.join(", ") }));
    const hasOwn = Object.keys(given).length > 0;
    const isKept = !hasOwn && server !== undefined;
    const common = { name, enabled: server?.enabled !== false };
    return isRemote
      ? { ...common, url: target, ...(hasOwn && { headers: given }), preserveHeaders: isKept }
      : {
          ...common,
          command: target,
          args: parseArguments(texts.args),
          ...(hasOwn && { env: given }),
          preserveEnv: isKept,
        };
  };

  return (
    <PromptDialog
      close={close}
      options={{
        title: t(known ? "mcp.editTitle" : "mcp.title"),
        message: t(isWeb ? "mcp.webBody" : "mcp.body"),
        confirm: t(known ? "mcp.save" : "mcp.add"),
        submit,
        content: (
          <>
            <div className="server-fields">
              <Field
                label={t("mcp.name")}
                placeholder={t("mcp.namePlaceholder")}
                isFirst={!known}
                isFixed={Boolean(known)}
                {...field("name")}
              />
              <Field
                label={t(isWeb ? "mcp.webTarget" : "mcp.target")}
                placeholder={t(isWeb ? "mcp.webTargetPlaceholder" : "mcp.targetPlaceholder")}
                isFirst={Boolean(known)}
                {...field("target")}
              />
            </div>
            {isRemote ? (
              <Field
                isLong
                label={t("mcp.headers")}
                placeholder={t("ui.6b620573ab70")}
                hint={keptHint("mcp.headersKeepHint", server?.headerKeys, "mcp.headersHint")}
                {...field("headers")}
              />
            ) : (
              <>
                <Field
                  isLong
                  label={t("mcp.args")}
                  placeholder={t("ui.5daa99d70705")}
                  hint={t("mcp.argsHint")}
                  {...field("args")}
                />
                <Field
                  isLong
                  label={t("mcp.env")}
                  placeholder={t("ui.30dde54be299")}
                  hint={keptHint("mcp.envKeepHint", server?.envKeys, "mcp.envHint")}
                  {...field("env")}
                />
              </>
            )}
          </>
        ),
      }}
    />
  );
}

interface FieldProps {
  label: string;
  value: string;
  placeholder: string;
  hint?: ReactNode;
  isLong?: boolean;
  isFirst?: boolean;
  isFixed?: boolean;
  onChange: (value: string) => void;
}

function Field({ label, hint, isLong, isFirst, isFixed, onChange, ...field }: FieldProps) {
  const common = {
    ...field,
    className: "input code-input",
    autoComplete: "off",
    spellCheck: false,
    dir: "ltr",
    onChange: (event: { target: { value: string } }) => onChange(event.target.value),
  };
  return (
    <label className="prompt-field">
      <span>{label}</span>
      {isLong ? (
        <textarea rows={2} {...common} />
      ) : (
        <input required readOnly={isFixed} data-autofocus={isFirst || undefined} {...common} />
      )}
      {hint && <small className="settings-note">{hint}</small>}
    </label>
  );
}
