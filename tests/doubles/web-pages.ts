import { createResearch } from "@zundra/gateway/research/research";
import { gatewayFunctions } from "../../main/workbench/tools/gateway-functions.ts";
import { type RecordedRequest, startLoopbackService } from "./loopback-service.ts";

export interface WebPage {
  type?: string;
  body: string | Uint8Array;
  status?: number;
  headers?: Record<string, string>;
}

/** A web of a few pages on this computer, and the tools' way to it: nothing else is public there. */
export async function startWebDouble(
  pages: Record<string, WebPage | ((request: RecordedRequest) => WebPage)>,
) {
  const service = await startLoopbackService((request, response) => {
    const { pathname } = new URL(request.path, "http://double");
    const found = pages[pathname];
    const page = typeof found === "function" ? found(request) : found;
    const { type = "text/html", body = "", status = 200, headers } = page ?? { status: 404 };
    response.writeHead(status, { "content-type": type, ...headers }).end(body);
  });
  const research = createResearch({
    isPublic: (address) =>
      address.startsWith(service.url) || address.startsWith("http://127.0.0.1/"),
  });
  return { ...service, pages, research, gateway: gatewayFunctions(research) };
}
