/** A figure of a slide, shown large. */
export interface Metric {
  label: string;
  value: string;
  detail?: string;
}

export interface Point {
  heading?: string;
  body: string;
}

const label = "[^:：—–-]{2,28}";
const value = "[+$¥€£]?\\d[\\dA-Za-z,.%\\s/+×-]{0,18}";
const metric = new RegExp(`^(${label})\\s*[:：]\\s*(${value})(?:\\s*[—–\\-|(（]\\s*(.+?)[)）]?)?$`);
const headed = /^([^:：]{2,32})[:：]\s+(\S.*)$/s;

/** "Revenue: $4.2M — up 12%" is a figure; "Key insight: customers prefer speed" a point with a heading. */
export function readBullets(bullets: readonly string[]): { metrics: Metric[]; points: Point[] } {
  const metrics: Metric[] = [];
  const points: Point[] = [];
  for (const bullet of bullets.map((text) => text.trim()).filter(Boolean)) {
    const figure = metric.exec(bullet);
    const [, heading, body] = headed.exec(bullet) ?? [];
    if (figure) {
      const [, name = "", amount = "", detail] = figure;
      metrics.push({
        label: name.trim(),
        value: amount.trim(),
        ...(detail && { detail: detail.trim() }),
      });
    } else if (heading && body) points.push({ heading: heading.trim(), body: body.trim() });
    else points.push({ body: bullet });
  }
  return { metrics, points };
}
