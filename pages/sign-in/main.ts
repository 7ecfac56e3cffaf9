import "./fresh-page.ts";
import { finishFromRelay } from "./finishing.ts";
import { showMain } from "./main-view.ts";
import type { Page } from "./page.ts";
import { cleanLanguage, speakLanguage } from "./page-language.ts";
import { relay } from "./relay.ts";
import { requestFromQuery, storedRequest } from "./relay-request.ts";
import { showSignedIn } from "./signed-in-view.ts";

const root = document.getElementById("root") ?? document.body;
const query = new URLSearchParams(location.search);
const basePath = location.pathname.replace(/\/?$/, "/");
// Published on the identity project's own site, the same page signs in for programs elsewhere.
const isRelay = location.pathname.startsWith("/desktop-auth");
const request = isRelay ? requestFromQuery(query) : undefined;
const known = request ?? (isRelay ? storedRequest(sessionStorage) : undefined);
const lang = cleanLanguage(query.get("lang")) ?? known?.lang;
const page: Page = { root, query, basePath, lang, text: await speakLanguage(lang) };

const result = new URLSearchParams(location.hash.slice(1)).get("zundra_auth");
if (isRelay) await relay(page, request);
else if (result !== null) await finishFromRelay(page, result);
else if (query.get("completed") === "1") showSignedIn(page);
else await showMain(page);
