import { activity } from "./english/activity.ts";
import { agents } from "./english/agents.ts";
import { application } from "./english/application.ts";
import { artifacts } from "./english/artifacts.ts";
import { assistants } from "./english/assistants.ts";
import { billing } from "./english/billing.ts";
import { browser } from "./english/browser.ts";
import { chats } from "./english/chats.ts";
import { composer } from "./english/composer.ts";
import { devices } from "./english/devices.ts";
import { errors } from "./english/errors.ts";
import { extensions } from "./english/extensions.ts";
import { hashed } from "./english/hashed.ts";
import { models } from "./english/models.ts";
import { schedules } from "./english/schedules.ts";
import { search } from "./english/search.ts";
import { settings } from "./english/settings.ts";
import { sharing } from "./english/sharing.ts";
import { shell } from "./english/shell.ts";
import { toolActions } from "./english/tool-actions.ts";
import { tools } from "./english/tools.ts";
import { turns } from "./english/turns.ts";
import type { LanguageCatalog } from "./catalog.ts";

/**
 * The English texts: the source of every translation, and what shows where one is missing. The keys,
 * their placeholders and which texts are counted are fixed in `message-keys.ts`.
 */
export const messages: LanguageCatalog = {
  ...application,
  ...chats,
  ...shell,
  ...search,
  ...composer,
  ...turns,
  ...agents,
  ...errors,
  ...activity,
  ...toolActions,
  ...artifacts,
  ...sharing,
  ...settings,
  ...billing,
  ...models,
  ...devices,
  ...tools,
  ...extensions,
  ...browser,
  ...assistants,
  ...schedules,
  ...hashed,
};
