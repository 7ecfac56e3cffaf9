import { buildPageApi } from "@zundra/protocol/page-api/build-page-api";
import type { PageMembers } from "@zundra/protocol/page-api/page-members";
import type { PageTransport } from "@zundra/shell/in-page/transport";

// Runs in every window's page before the page's own scripts; the text around it brings these two.
declare const transport: PageTransport;
declare const members: PageMembers;

transport.publish("zundra", buildPageApi(transport, members));
