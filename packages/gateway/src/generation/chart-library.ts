import Chart from "chart.js/auto";

// Pages use it by its name.
Object.assign(globalThis, { Chart });
