export { rasterMime, type RasterMime } from "@zundra/system/raster-mime";
