import { parse } from 'protobufjs';
import type { PriceBatch } from '../records';

/** What is read of the broker's schema; the decoder steps over all other fields. */
const marketDataProto = `
syntax = "proto3";
package com.upstox.marketdatafeeder.rpc.proto;

message LTPC { double ltp = 1; }
message Feed { LTPC ltpc = 1; }
message FeedResponse { map<string, Feed> feeds = 2; }
`;

interface FeedResponse {
  feeds: Record<string, { ltpc?: { ltp?: number } | null } | null>;
}

export const compileFeedResponse = () =>
  parse(marketDataProto).root.lookupType('com.upstox.marketdatafeeder.rpc.proto.FeedResponse');

/** Compiles the schema. What it returns reads the prices of a frame, by instrument key. */
export const createUpstoxDecoder = (): ((frame: Uint8Array) => PriceBatch) => {
  const type = compileFeedResponse();
  return (frame) => {
    const { feeds } = type.decode(frame) as unknown as FeedResponse;
    return Object.keys(feeds).map((key) => [key, feeds[key]?.ltpc?.ltp || 0]);
  };
};
