import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { type FormEvent, useId, useState } from "react";
import { useCopied } from "../../content/copy-button.tsx";
import { usePersonalBotsApi } from "../../kit/assistants/assistants-context.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { openOutside } from "../reach/open-outside.ts";
import { ReachDisclosure } from "./reach-disclosure.tsx";

/** Where assistants can be talked to, and what the user brings from there. */
const messagingChannels = [
  { id: "telegram", label: "Telegram", fields: ["botToken"], portal: "https://t.me/BotFather" },
  {
    id: "slack",
    label: "Slack",
    fields: ["botToken", "signingSecret", "teamId"],
    portal: "https://api.slack.com/apps",
  },
  {
    id: "discord",
    label: "Discord",
    fields: ["botToken", "publicKey", "appId"],
    portal: "https://discord.com/developers/applications",
  },
] as const;

type Channel = (typeof messagingChannels)[number];

/** The last step: what the user sends to the bot, so that nobody else can talk to the assistant. */
function Pairing({
  channel,
  code,
  busy,
  onRefresh,
}: {
  channel: Channel;
  code: string;
  busy: boolean;
  onRefresh: () => void;
}) {
  const { t } = useTranslation();
  const command = `/pair ${code}`;
  const [hasFailed, setFailed] = useState(false);
  const [copied, copy] = useCopied(
    () => {
      setFailed(false);
      return navigator.clipboard.writeText(command);
    },
    () => setFailed(true),
  );
  return (
    <div className="pairing" aria-live="polite">
      <div>
        <strong>{t("mates.pairStepTitle")}</strong>
        <p className="settings-note">{t("mates.pairStepDesc", { app: channel.label })}</p>
      </div>
      <div className="pair">
        <code dir="ltr">{command}</code>
        <IconButton
          icon="refresh"
          label={t("mates.pairRefresh")}
          disabled={busy}
          onClick={onRefresh}
        />
        <button type="button" className="button" onClick={copy}>
          {t(copied ? "common.copied" : "common.copy")}
        </button>
      </div>
      {hasFailed && (
        <p className="reach-error" role="alert">
          {t("assistants.inboxCopyFailed")}
        </p>
      )}
    </div>
  );
}

/** Connects an assistant with a bot of the user in a messenger. What is typed here is kept nowhere. */
export function MessagingChannels({ bot }: { bot: PersonalBot }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const id = useId();
  const api = usePersonalBotsApi();
  const [channel, setChannel] = useState<Channel>(messagingChannels[0]);
  const [credentials, setCredentials] = useState<Readonly<Record<string, string>>>({});
  const [pairing, setPairing] = useState<{ channel: Channel; code: string }>();
  const [busy, setBusy] = useState(false);
  const [hasFailed, setFailed] = useState(false);

  const choose = (next: Channel) => {
    setChannel(next);
    setCredentials({});
    setFailed(false);
  };
  const run = async (work: () => Promise<void>) => {
    if (busy) return;
    setBusy(true);
    setFailed(false);
    await work().catch(() => setFailed(true));
    setBusy(false);
  };
  const pair = async () => {
    const answer = await api?.connector?.(bot.id, channel.id, { action: "pair" });
    if (!answer?.code) throw new Error("No code came.");
    setPairing({ channel, code: answer.code });
  };
  const connect = async () => {
    await api?.connector?.(bot.id, channel.id, { action: "configure", credentials });
    await pair();
    setCredentials({});
  };
  const onSubmit = (event: FormEvent) => {
    event.preventDefault();
    void run(connect);
  };

  return (
    <ReachDisclosure
      id="mates-messaging"
      icon="message"
      title={t("mates.messagingTitle")}
      description={t("mates.messagingDesc")}
    >
      <fieldset className="segmented" aria-label={t("mates.messagingTitle")}>
        {messagingChannels.map((one) => (
          <button
            key={one.id}
            type="button"
            aria-pressed={one === channel}
            disabled={busy}
            onClick={() => choose(one)}
          >
            {one.label}
          </button>
        ))}
      </fieldset>
      {pairing?.channel === channel ? (
        <Pairing {...pairing} busy={busy} onRefresh={() => void run(pair)} />
      ) : (
        <form className="channel-form" onSubmit={onSubmit}>
          <p className="settings-note">
            {t(`mates.hint.${channel.id}`)}{" "}
            <button
              type="button"
              className="link"
              onClick={() => void run(() => openOutside(store, channel.portal))}
            >
              {t(`mates.portal.${channel.id}`)}
            </button>
          </p>
          {channel.fields.map((field) => (
            <label key={field} htmlFor={`${id}${field}`}>
              <span>{t(`mates.field.${field}`)}</span>
              <input
                id={`${id}${field}`}
                className="input"
                type="password"
                autoComplete="off"
                required
                value={credentials[field] ?? ""}
                onChange={({ target }) =>
                  setCredentials((before) => ({ ...before, [field]: target.value }))
                }
              />
            </label>
          ))}
          <div className="channel-connect">
            <button type="submit" className="button primary" disabled={busy} aria-busy={busy}>
              {t("common.connect")}
            </button>
            <p className="settings-note">{t("mates.pairHint")}</p>
          </div>
        </form>
      )}
      {hasFailed && (
        <p className="reach-error" role="alert">
          {t("mates.verifyFailed")}
        </p>
      )}
    </ReachDisclosure>
  );
}
