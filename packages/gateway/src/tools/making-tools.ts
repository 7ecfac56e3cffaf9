import {
  choice,
  flag,
  list,
  number,
  object,
  text,
  texts,
  type ToolDefinition,
} from "./definition.ts";
import { foreignText, position } from "./search-tools.ts";

/** How many pictures one request may be given to work from. */
export const GEMINI_IMAGE_MAX_REFERENCES = 14;
export const GEMINI_IMAGE_TASKS: readonly string[] = ["upscale", "svg_layering"];
export const GEMINI_IMAGE_SIZES: readonly string[] = ["1K", "2K", "4K", "8K"];
export const GEMINI_IMAGE_BACKGROUNDS: readonly string[] = ["auto", "opaque", "transparent"];
export const GEMINI_IMAGE_THINKING_LEVELS: readonly string[] = ["minimal", "medium", "high"];
export const GEMINI_IMAGE_GROUNDING_MODES: readonly string[] = ["web", "image", "web_and_image"];
export const GEMINI_IMAGE_ASPECT_RATIOS: readonly string[] = [
  "1:1",
  "16:9",
  "9:16",
  "4:3",
  "3:4",
  "3:2",
  "2:3",
  "21:9",
];

const chartData = {
  title: text("The chart's title."),
  subtitle: text("A line below the title."),
  chart_type: text(
    "bar, line, area, pie, doughnut, scatter, bubble, radar or polarArea; also stacked bar and horizontal bar.",
  ),
  labels: texts("What stands along the axis."),
  datasets: list(
    "The data: `label` and `data`, and whatever else Chart.js knows of a dataset.",
    object({ label: text("Its name."), data: { type: "array" } }),
  ),
  unit: text("The unit of the values."),
  options: { type: "object", description: "Chart.js options, without functions." },
  chart_config: { type: "object", description: "A whole Chart.js configuration." },
};

const chart = object({
  task: text("What to show, in words. Only this way requires a Google API key."),
  ...chartData,
  chart_types: texts("Types between which the reader can switch."),
  html: text("A whole page of your own, in place of all else."),
  kpis: list(
    "Figures above the charts.",
    object({
      label: text("What it is."),
      value: { description: "The figure." },
      delta: text("How it has changed."),
    }),
  ),
  panels: list("Several charts on one page.", object({ ...chartData, span: { type: "integer" } })),
  summary: text("What the reader should take from it."),
});

export const chartTools: readonly ToolDefinition[] = [
  {
    name: "render_chart",
    description:
      "Draws an interactive chart, which is shown in the chat. Charts of data that you give are drawn on this computer and cost nothing.",
    inputSchema: chart,
  },
  {
    name: "render_dashboard",
    description:
      "Draws a page of figures and several interactive charts, which is shown in the chat. Data that you give in `kpis` and `panels` is drawn on this computer and costs nothing.",
    inputSchema: chart,
  },
];

export const podcastTool: ToolDefinition = {
  name: "generate_podcast",
  description:
    "Writes and speaks a conversation of two hosts about a topic. It requires a Google API key. Use it only when the user asks for something to listen to.",
  inputSchema: object(
    {
      topic: text("What to talk about, with all facts that must come up."),
      title: text("The episode's title."),
      host_a: text("The first host's name."),
      host_b: text("The second host's name."),
      language: text("The language to speak."),
      duration_minutes: number("How long it should be.", { exclusiveMinimum: 0, maximum: 20 }),
    },
    { required: ["topic"] },
  ),
};

const image = {
  prompt: text("What the picture should show, or what to change."),
  title: text("A name for the picture."),
  reference_path: text("Absolute path of a local picture to work from."),
  reference_paths: texts("Absolute paths of local pictures to work from."),
  aspect_ratio: choice("Its shape.", GEMINI_IMAGE_ASPECT_RATIOS),
  image_size: choice("Its size.", GEMINI_IMAGE_SIZES),
  background: choice("Its ground.", GEMINI_IMAGE_BACKGROUNDS),
  thinking_level: choice("How long to plan it.", GEMINI_IMAGE_THINKING_LEVELS),
  grounding: choice("Whether to look things up for it.", GEMINI_IMAGE_GROUNDING_MODES),
};

export const imageTools: readonly ToolDefinition[] = [
  {
    name: "generate_image",
    description:
      "Makes a new picture, saved as a file and shown in the chat. With Google it requires a Google API key.",
    inputSchema: object({
      ...image,
      task: text("svg_layering: also a drawing of layers that can be edited."),
    }),
  },
  {
    name: "edit_image",
    description:
      "Changes local pictures and saves the result as a new file, shown in the chat. With Google it requires a Google API key.",
    inputSchema: object({
      ...image,
      task: choice("upscale: only larger. svg_layering: also layers.", GEMINI_IMAGE_TASKS),
      mask_path: text("Absolute path of a PNG that is white where the picture may change."),
    }),
  },
];

export const googleWorkspace: ToolDefinition = {
  name: "google_workspace",
  description: `Works in the user's own Google Docs, Sheets, Slides, Drive, Gmail, Calendar and Tasks, one action a call. Mail is only drafted, never sent. ${foreignText}`,
  inputSchema: object(
    {
      action: choice("What to do.", [
        "create_doc",
        "create_sheet",
        "create_slides",
        "drive_search",
        "drive_read",
        "calendar_list",
        "calendar_create",
        "tasks_list",
        "tasks_create",
        "gmail_draft",
      ]),
      title: text("The title of what is made."),
      content: text(
        "Its text. A document takes Markdown headings and paragraphs, or HTML; mail, events and tasks are plain text. create_slides makes one slide, with the title and up to 1,000 characters of this.",
      ),
      rows: list("The rows of a sheet, each a list of cells.", { type: "array" }),
      query: text("What to look for in Drive or the calendar."),
      file_id: text(
        "Id or link of the Drive file to read. Of a spreadsheet comes the first sheet.",
      ),
      position,
      to: text("Whom the mail is for."),
      subject: text("The mail's subject."),
      start_time: text(
        "When an event or the list begins, as in 2027-03-01T09:00 for a time here; 2027-03-01 for whole days. Tasks are due on a day.",
      ),
      end_time: text("When it ends; of whole days the last one."),
    },
    { required: ["action"] },
  ),
};

const chatId = text("The chat's id, from list_peer_sessions.", { minLength: 1, maxLength: 192 });

/** With these one chat reads, writes to and waits for others of its user. */
export const peerTools: readonly ToolDefinition[] = [
  {
    name: "list_peer_sessions",
    description:
      "Lists the user's 30 newest other chats: what each is about, whether its agent works, and its last words.",
    inputSchema: object({
      query: text("Only chats with these words in their title or last words.", {
        maxLength: 1_000,
      }),
    }),
  },
  {
    name: "read_peer_chat",
    description: `Reads the last messages of another chat of the user's. ${foreignText}`,
    inputSchema: object({ chatId }, { required: ["chatId"] }),
  },
  {
    name: "send_message_to_chat",
    description:
      "Sends a note to the agent of another chat, after the user has allowed it, or ends its running turn. Use it only where it helps the user's task.",
    inputSchema: object(
      {
        chatId,
        message: text("The note.", { minLength: 1, maxLength: 20_000 }),
        delivery: choice(
          "steer: put it into the running turn. interrupt: only end that turn; the note is not delivered, so send it again without this. Otherwise it is read after the next step.",
          ["steer", "interrupt"],
        ),
        wake: flag("Begin a turn for it when the chat is free."),
      },
      { required: ["chatId", "message"] },
    ),
  },
  {
    name: "wait_for_chats",
    description: "Waits until the agents of other chats have ended their turns.",
    inputSchema: object(
      {
        chatIds: list("Up to 20 chats.", chatId, { minItems: 1, maxItems: 20 }),
        timeoutSeconds: number("How long to wait at most; 600 if you don't say.", {
          minimum: 0,
          maximum: 3_600,
        }),
      },
      { required: ["chatIds"] },
    ),
  },
];
