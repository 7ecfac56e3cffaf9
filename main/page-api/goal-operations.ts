import type { Workbench } from "../workbench/workbench.ts";
import type { HandlersOf } from "./handlers.ts";

export function goalOperations({
  chats,
  goals,
  goalRunner,
}: Pick<Workbench, "chats" | "goals" | "goalRunner">): HandlersOf<"goals"> {
  return {
    "goals:get": (_page, chatId) => goalRunner.get(chatId),
    // A goal of a chat that isn't there would stay for ever.
    "goals:start": (_page, chatId, input) => goals.start(chats.summary(chatId).id, input),
    "goals:pause": (_page, chatId) => goalRunner.pause(chatId),
    "goals:resume": (_page, chatId) => goalRunner.resume(chatId),
    "goals:stop": (_page, chatId) => goals.stop(chatId),
    "goals:dismiss": (_page, chatId) => goalRunner.dismiss(chatId),
  };
}
