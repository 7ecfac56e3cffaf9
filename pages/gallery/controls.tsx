import { useState } from "react";
import { useBusyAction } from "../workspace/kit/busy-action.ts";
import { Callout } from "../workspace/kit/callout.tsx";
import { IconButton } from "../workspace/kit/icon-button.tsx";
import { Icon } from "../workspace/kit/icons/icon.tsx";
import {
  Badge,
  Card,
  EmptyState,
  PageHeader,
  Progress,
  Switch,
} from "../workspace/kit/page-pieces.tsx";
import { SelectButton, SelectRow } from "../workspace/kit/select-button.tsx";
import { SettingsGroup, SettingsRow } from "../workspace/kit/settings-rows.tsx";
import { pause } from "./pause.ts";
import { Specimen, Specimens } from "./specimen.tsx";

const themes = [
  ["system", "System"],
  ["light", "Light"],
  ["dark", "Dark"],
] as const;

const agents = [
  { value: "zundra", label: "Zundra", brand: "zundra", description: "Gemini models" },
  { value: "codex", label: "Codex", brand: "codex", badge: "Signed in" },
  { value: "claude", label: "Claude", brand: "claude" },
];

function Buttons() {
  const { busy, run } = useBusyAction();
  return (
    <>
      <Specimen name="Buttons">
        <button className="button primary">Continue</button>
        <button className="button">Cancel</button>
        <button className="button text">Learn more</button>
        <button className="button primary danger">Delete</button>
        <button className="button primary warning">Allow everything</button>
      </Specimen>
      <Specimen name="Buttons, disabled">
        <button className="button primary" disabled>
          Continue
        </button>
        <button className="button" disabled>
          Cancel
        </button>
        <IconButton icon="copy" label="Copy, not now" disabled />
      </Specimen>
      <Specimen name="Icon and chip buttons">
        <div className="toolbar">
          <IconButton icon="copy" label="Copy" />
          <IconButton icon="refresh" label="Try again" />
          <IconButton icon="pin" label="Pin" aria-pressed />
        </div>
        <button className="chip-button">
          <Icon name="folder" />
          <span>zundra</span>
        </button>
        <button className="chip-button">
          <Icon name="folder" />
          <span>a-folder-with-a-name-that-is-longer-than-any-window-of-a-telephone-is-wide</span>
        </button>
        <button className="chip-button" aria-pressed="true">
          Changed
        </button>
      </Specimen>
      <Specimen name="useBusyAction">
        <button className="button" disabled={busy} onClick={() => void run(() => pause(800))}>
          {busy && <span className="spinner" />}
          Work a while
        </button>
        <button
          className="button"
          disabled={busy}
          onClick={() => void run(() => Promise.reject(new Error("The folder is in use.")))}
        >
          Fail
        </button>
      </Specimen>
    </>
  );
}

const sizes = ["A4", "A5, for a notebook"];

/** Only a script can set it. */
function halfChecked(box: HTMLInputElement | null) {
  if (box) box.indeterminate = true;
}

function Choices() {
  const [size, setSize] = useState(sizes[0]);
  return (
    <div className="choices-sample">
      <label className="choice">
        <input type="checkbox" defaultChecked />
        <span>Leave out large files</span>
      </label>
      <label className="choice">
        <input type="checkbox" ref={halfChecked} />
        <span>Some of them</span>
      </label>
      <label className="choice">
        <input type="checkbox" disabled />
        <span>Not now</span>
      </label>
      {sizes.map((name) => (
        <label key={name} className="choice">
          <input type="radio" name="size" checked={size === name} onChange={() => setSize(name)} />
          <span>{name}</span>
        </label>
      ))}
    </div>
  );
}

function Messages() {
  const [isShown, setShown] = useState(true);
  return (
    <>
      <Specimen name="Callout">
        <Callout role="note">Changes take effect in the next chat.</Callout>
        <Callout tone="success" role="note">
          The key was saved.
        </Callout>
        <Callout
          tone="warning"
          role="note"
          action={{ label: "Manage storage", onClick: () => {} }}
          onDismiss={() => {}}
        >
          The cloud has no room left, so files are no longer kept in sync.
        </Callout>
        {isShown && (
          <Callout tone="error" role="note" onDismiss={() => setShown(false)}>
            The folder couldn’t be opened.
          </Callout>
        )}
      </Specimen>
      <Specimen name="Progress">
        <Progress label="Codex" value={42} />
        <Progress label="Nobody knows how much" />
        <Progress label="Cloud storage" value={86} isMeter />
      </Specimen>
      <Specimen name="EmptyState">
        <EmptyState
          title="No scheduled tasks yet"
          action={<button className="button">New task</button>}
        >
          Zundra can look after something while you are away.
        </EmptyState>
      </Specimen>
    </>
  );
}

function Fields() {
  const [agent, setAgent] = useState("codex");
  const [place, setPlace] = useState<string>();
  const [isOn, setOn] = useState(true);
  const places = [
    { value: "cloud", label: "In the cloud" },
    { value: "here", label: "Only on this device, in a folder with a very long name" },
  ];
  return (
    <>
      <Specimen name="Fields">
        <input className="input" aria-label="Name" placeholder="Name of the project" />
        <input className="input" aria-label="Filled" defaultValue="zundra" />
        <input className="input" aria-label="Disabled" defaultValue="not now" disabled />
        <textarea className="input" aria-label="Arguments" placeholder="One argument per line" />
      </Specimen>
      <Specimen name="Check boxes and radio buttons">
        <Choices />
      </Specimen>
      <Specimen name="SelectButton">
        <SelectButton label="Agent" value={agent} options={agents} onChange={setAgent} />
        <SelectButton
          label="Agent, fixed"
          value="claude"
          options={agents}
          disabled
          onChange={setAgent}
        />
        <SelectButton
          label="Place"
          className="select-field"
          value={place}
          placeholder="Choose where to keep it"
          options={places}
          onChange={setPlace}
        />
      </Specimen>
      <Specimen name="Switch, Badge">
        <Switch label="On" checked={isOn} onChange={setOn} />
        <Switch label="Off" checked={!isOn} onChange={(checked) => setOn(!checked)} />
        <Switch label="On, fixed" checked disabled onChange={setOn} />
        <Badge>Soon</Badge>
        <Badge tone="accent">New</Badge>
        <Badge tone="success">Ready</Badge>
        <Badge tone="warning">Paused</Badge>
        <Badge tone="danger">Failed</Badge>
      </Specimen>
    </>
  );
}

function Settings() {
  const [theme, setTheme] = useState("system");
  const [sounds, setSounds] = useState(false);
  return (
    <Specimen name="PageHeader, SettingsGroup, SettingsRow">
      <div className="settings-sample">
        <PageHeader
          title="General"
          intro="How Zundra looks and what it tells you."
          action={<button className="button">Restore defaults</button>}
        />
        <SettingsGroup
          title="Appearance"
          note="Changes take effect in every window at once."
          action={<IconButton icon="question" label="About appearance" />}
        >
          <Card>
            <SettingsRow
              title="Theme"
              description="Light, dark, or as the system has it"
              control={
                <SelectRow label="Theme" value={theme} options={themes} onChange={setTheme} />
              }
            />
            <SettingsRow
              title="Sounds"
              control={<Switch label="Sounds" checked={sounds} onChange={setSounds} />}
            />
            <SettingsRow title="Version" control="0.1.0" />
            <SettingsRow
              title="Google account"
              description="Gmail, Calendar and Drive"
              control={
                <>
                  <span>augusta.ada.king.of.lovelace@analytical-engine.example.org</span>
                  <button className="button">Change account</button>
                  <button className="button">Disconnect</button>
                </>
              }
            />
          </Card>
        </SettingsGroup>
      </div>
    </Specimen>
  );
}

export function Controls() {
  return (
    <Specimens title="Controls">
      <Buttons />
      <Fields />
      <Messages />
      <Settings />
    </Specimens>
  );
}
