/*
 * Takes over the journeys' configuration and replaces include after the merge, because mergeConfig
 * joins arrays.
 */
import { defineConfig, mergeConfig } from "vitest/config";
import journeys from "../../vitest.config.ts";

const config = mergeConfig(journeys, defineConfig({}));
config.test.include = ["tests/bench/copies/copies.test.ts"];

export default config;
