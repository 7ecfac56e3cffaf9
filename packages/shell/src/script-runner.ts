import { fork, type ChildProcess } from "node:child_process";
import type { ScriptChild, ScriptRunner } from "./desktop-shell.ts";

function wrap(child: ChildProcess): ScriptChild {
  return {
    get pid() {
      return child.pid;
    },
    send(message) {
      // A child that has ended gets nothing; its end is told by itself.
      if (child.connected) child.send(message as object, () => {});
    },
    onMessage(listener) {
      child.on("message", listener);
      return () => void child.off("message", listener);
    },
    onExit(listener) {
      child.once("exit", listener);
      return () => void child.off("exit", listener);
    },
    kill: (signal) => void child.kill(signal),
  };
}

/** Our own executable is Node itself, so it runs every script as it stands. */
export function createScriptRunner(executable = process.execPath): ScriptRunner {
  return {
    command: (script, args = []) => ({ program: executable, args: [script, ...args], env: {} }),
    start(script, { args = [], env, detached = false } = {}) {
      const child = fork(script, args, {
        execPath: executable,
        execArgv: [],
        env: { ...process.env, ...env },
        detached,
      });
      // A child that could not be started has an exit event of its own making.
      child.on("error", () => {
        if (child.pid === undefined) child.emit("exit", null, null);
      });
      return wrap(child);
    },
  };
}
