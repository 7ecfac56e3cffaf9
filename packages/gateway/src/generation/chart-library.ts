import Chart, { _adapters } from "chart.js/auto";

// Pages use it by its name, and what its larger edition has beside it.
Object.assign(globalThis, { Chart: Object.assign(Chart, { _adapters }) });
