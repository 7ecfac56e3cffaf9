import { writeFileSync } from "node:fs";
import { AccountSession, accountMethods, checkAccountHome, isForAccount } from "./account.ts";
import { checkHome, unpackSkills } from "./home.ts";
import { endGroup } from "./process-group.ts";
import { unlucky } from "./luck/waiting.ts";
import { Fault, note, noteFault, privateMark } from "./record.ts";
import { Session, sessionMethods } from "./session.ts";
import { readSetting, settingFile } from "./setting.ts";
import { checkGroup, checkPayer, checkTurnEnvironment, turnFlags } from "./start.ts";
import { serveTerminal } from "./terminal.ts";
import { Wire } from "./wire.ts";
import { argumentsOfWorker, superviseWorker } from "./worker.ts";

const setting = readSetting();
/** A worker has the arguments of the process that has started it. */
const ofWorker = argumentsOfWorker(process.argv.slice(2));
const given = ofWorker ?? process.argv.slice(2);

/** What the program can be started for. */
const starts: Record<string, () => void> = {
  "--version": () => process.stdout.write(`agy ${setting.version}\n`),
  update: () => {
    const version = setting.newerVersion ?? setting.version;
    writeFileSync(settingFile, JSON.stringify({ ...setting, version }));
  },
  "--sandbox": () => serveTerminal(given, setting),
  "--dangerously-skip-permissions": () => serveTerminal(given, setting),
  acp: () => (isForAccount(given) ? serveAccount() : serveTurn()),
};

function serveAccount(): void {
  checkGroup();
  const account = new AccountSession(checkAccountHome(setting.version), setting, () => wire);
  const wire: Wire = new Wire({
    methods: accountMethods,
    onRequest: (method, params) => account.request(method, params),
    onNotification: (method) => {
      throw new Fault(`${method} has no meaning for an account`);
    },
    onEnd: (status) => {
      note("end", { status });
      process.exit(status);
    },
  });
  wire.start();
}

function serveTurn(): void {
  const flags = turnFlags(given);
  if (!ofWorker) checkGroup();
  if (!ofWorker && flags.hasWorker && !unlucky("noWorker")) {
    superviseWorker(given);
    return;
  }
  const home = checkTurnEnvironment();
  const settings = checkHome(home, setting.version, flags);
  checkPayer(settings.modelProvider);
  unpackSkills(home);
  const wire = new Wire({
    methods: sessionMethods,
    onRequest: (method, params) => session.request(method, params),
    onNotification: (method, params) => session.notification(method, params),
    onEnd: (status) => void end(status),
  });
  const session = new Session({ setting, flags, home, settings, wire });
  const end = async (status: number) => {
    session.close();
    await session.meetLuck("end");
    endGroup();
    note("end", { status });
    process.exit(status);
  };
  wire.start();
}

process.on("uncaughtException", (error) => {
  if (error instanceof Fault) noteFault(error);
  else note("broken", { text: error.stack ?? String(error) });
  process.stderr.write(`${privateMark} ${error.message}\n`);
  process.exit(1);
});

note(ofWorker ? "worker" : "start", {
  arguments: given,
  folder: process.cwd(),
  environment: process.env,
});
const start = starts[given[0] ?? ""];
if (!start) throw new Fault(`The engine can't be started so: ${given.join(" ")}`);
start();
