import type { InitializeConfig } from "mermaid";
import type { DiagramColours } from "../diagram-messages.ts";

/** Colours that tell things apart, where there are several: slices, sections, series. */
const series = {
  light: ["#6f94dc", "#a48bce", "#6caf9b", "#d7ad68", "#cd93a5", "#81afc7"],
  dark: ["#8faeea", "#b29add", "#77baa8", "#d5ae6e", "#ce93a5", "#82afc9"],
};

const manyColours = 12;
/** What stands on one of them. */
const onSeries = "#172332";
/** Lines of a chart cross its bars: neighbours in this order are far from each other. */
const plotOrder = [0, 3, 2, 4, 1, 5];

/** The theme's names for what has one colour. */
const names = {
  ground:
    "background edgeLabelBackground labelBackgroundColor altSectionBkgColor pieStrokeColor " +
    "commitLabelBackground rowEven",
  inset:
    "primaryColor mainBkg nodeBkg actorBkg stateBkg sectionBkgColor sectionBkgColor2 taskBkgColor " +
    "secondaryColor tertiaryColor clusterBkg compositeBackground labelBoxBkgColor " +
    "activationBkgColor noteBkgColor doneTaskBkgColor activeTaskBkgColor tagLabelBackground rowOdd",
  border:
    "primaryBorderColor nodeBorder actorBorder taskBorderColor secondaryBorderColor " +
    "tertiaryBorderColor clusterBorder compositeBorder gridColor labelBoxBorderColor " +
    "activationBorderColor noteBorderColor doneTaskBorderColor activeTaskBorderColor lineColor " +
    "defaultLinkColor actorLineColor transitionColor tagLabelBorder commitLineColor",
  text:
    "primaryTextColor secondaryTextColor tertiaryTextColor nodeTextColor textColor actorTextColor " +
    "signalTextColor labelTextColor noteTextColor stateLabelColor taskTextColor titleColor " +
    "pieTitleTextColor pieLegendTextColor commitLabelColor tagLabelColor",
  soft:
    "arrowheadColor signalColor loopTextColor transitionLabelColor taskTextOutsideColor " +
    "flowchartEdgeLabelColor",
} as const;

const numbered = (name: string, list: readonly (string | undefined)[]) =>
  Object.fromEntries(list.map((value, index) => [`${name}${index}`, value]));

/** How diagrams look: as the page that shows them. A diagram's own styles still win. */
export function diagramConfig(colours: DiagramColours): InitializeConfig {
  const palette = colours.isDark ? series.dark : series.light;
  const many = Array.from({ length: manyColours }, (_, index) => palette[index % palette.length]);
  const labels = many.map(() => onSeries);
  return {
    startOnLoad: false,
    securityLevel: "strict",
    suppressErrorRendering: true,
    logLevel: "fatal",
    maxTextSize: 50_000,
    maxEdges: 300,
    theme: "base",
    darkMode: colours.isDark,
    fontFamily: "system-ui, sans-serif",
    themeVariables: {
      ...Object.fromEntries(
        Object.entries(names).flatMap(([colour, list]) =>
          list.split(" ").map((name) => [name, colours[colour as keyof typeof names]]),
        ),
      ),
      ...numbered("cScale", many),
      // The last of them is also that of a timeline's lines, which stand on the ground.
      ...numbered("cScaleLabel", [...labels.slice(1), colours.text]),
      ...numbered("git", many),
      ...numbered("gitBranchLabel", labels),
      ...numbered("pie", [undefined, ...many]),
      xyChart: { plotColorPalette: plotOrder.map((index) => palette[index]).join() },
      critBkgColor: palette[4],
      critBorderColor: colours.border,
      fontSize: "13px",
      strokeWidth: 1,
      dropShadow: "none",
      pieSectionTextColor: onSeries,
      pieStrokeWidth: "2px",
      pieOuterStrokeWidth: "0px",
      pieOpacity: 1,
    },
    flowchart: {
      curve: "rounded",
      nodeSpacing: 24,
      rankSpacing: 34,
      padding: 10,
      wrappingWidth: 200,
      minNodeWidth: 80,
      diagramPadding: 2,
    },
    // As wide as an answer: by itself it takes twice the room.
    gantt: { useWidth: 640 },
    sequence: { actorMargin: 48, width: 140, height: 44, messageMargin: 36 },
  };
}
