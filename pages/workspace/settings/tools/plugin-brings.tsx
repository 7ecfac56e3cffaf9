import type { PluginContents } from "@zundra/protocol/records/extensions";
import type { ReactNode } from "react";
import { Icon } from "../../kit/icons/icon.tsx";
import { inWrittenOrder } from "../../kit/reading/written-order.ts";
import { useTranslation } from "../../store/language.tsx";

/** All that a plugin would give to agents: names to skim, and what would run, to the last letter. */
export function PluginBrings({ contents }: { contents: PluginContents }) {
  const { t } = useTranslation();
  const { skills, servers } = contents;
  return (
    <div className="plugin-brings">
      {skills.length > 0 && (
        <Brought title={t("settings.skills")} count={skills.length}>
          {skills.map(({ name, description }, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- two may have one name
            <li key={index}>
              <Icon name="package" />
              <div>
                <strong>{inWrittenOrder(name)}</strong>
                <p>{inWrittenOrder(description)}</p>
              </div>
            </li>
          ))}
        </Brought>
      )}
      {servers.length > 0 && (
        <Brought title={t("local.plugin.servers")} count={servers.length}>
          {servers.map(({ name, url, command = "", args = [], env = {}, needs = [] }) => (
            <li key={name}>
              <Icon name={url ? "globe" : "terminal"} />
              <div>
                <strong>{name}</strong>
                <p>{t(url ? "local.plugin.connectsTo" : "local.plugin.runsHere")}</p>
                <code>
                  {(url ? [url] : [...variables(env), command, ...args]).map((piece, index) => (
                    // oxlint-disable-next-line react/no-array-index-key -- they never change places
                    <span key={index}>{asOnePiece(piece)}</span>
                  ))}
                </code>
                {needs.length > 0 && (
                  <p>{t("local.plugin.needs", { names: inWrittenOrder(needs.join(", ")) })}</p>
                )}
              </div>
            </li>
          ))}
        </Brought>
      )}
    </div>
  );
}

/** Nobody could tell a piece with blanks from several. */
const asOnePiece = (piece: string) =>
  /^$|\s/.test(piece) ? `“${inWrittenOrder(piece)}”` : inWrittenOrder(piece);

/** As they stand before a command. */
const variables = (env: Readonly<Record<string, string>>) =>
  Object.entries(env).map(([name, value]) => `${name}=${value}`);

interface BroughtProps {
  title: string;
  count: number;
  children: ReactNode;
}

const Brought = ({ title, count, children }: BroughtProps) => (
  <section>
    <h3>
      {title}
      <span>{count}</span>
    </h3>
    <ul>{children}</ul>
  </section>
);

/** What a plugin has besides, and agents don't get. */
export function LeftOut({ contents }: { contents: PluginContents }) {
  const { t } = useTranslation();
  const { hooks, commands, agents } = contents;
  const parts = [
    [t("customizations.hooks"), hooks],
    [t("composer.commands"), commands],
    [t("customizations.agents"), agents],
  ] as const;
  const there = parts.filter(([, count]) => count > 0).map(([name, count]) => `${name} (${count})`);
  return there.length > 0 && <p>{t("local.plugin.leftOut", { parts: there.join(", ") })}</p>;
}
