/*
 * Decides whether an origin is to be served through the service origin, and whether a server's
 * description of itself fits the expected server. A config is built and frozen first; the lookup
 * and the identity check then both take it, and both answer in the negative while it is disabled.
 */
import { isOneOf, isRecord } from '@/basics/record-checks';
import {
  RIVU_LOGICAL_ORIGINS,
  RIVU_SERVICE_API_ORIGIN,
  RIVU_SERVICE_TURN_HOST,
  SERVICE_ENDPOINT_BUILD_CONFIG,
} from '../deployment';

/** Whether requests for the product's server go to its service origin, and which server that one must prove to be. */
export type ServiceEndpointConfig =
  | { readonly enabled: false }
  | { readonly enabled: true; readonly expectedServerId: string };

export type ServiceEndpoints = {
  readonly apiOrigin: string;
  readonly turnHosts: readonly string[];
  readonly expectedServerId: string;
};

/**
 * A lower-case UUID of version 4. Capitals are refused, and ids are later compared character by
 * character.
 */
const SERVER_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

export function createServiceEndpointConfig(
  config: { enabled: boolean; expectedServerId?: string } = { enabled: false },
): ServiceEndpointConfig {
  const { enabled, expectedServerId } = config;
  if (!enabled) return Object.freeze({ enabled });
  // An enabled config without a well-formed id fails here, when it is built, and not at the first
  // request.
  if (!expectedServerId || !SERVER_ID.test(expectedServerId)) {
    throw new Error('Direct services require a verified server identity');
  }
  return Object.freeze({ enabled, expectedServerId });
}

export function buildServiceEndpointConfig(): ServiceEndpointConfig {
  return createServiceEndpointConfig(SERVICE_ENDPOINT_BUILD_CONFIG);
}

export function serviceEndpointsFor(origin: string, config: ServiceEndpointConfig): ServiceEndpoints | undefined {
  if (!config.enabled || !RIVU_LOGICAL_ORIGINS.includes(origin)) return undefined;
  return {
    apiOrigin: RIVU_SERVICE_API_ORIGIN,
    turnHosts: [RIVU_SERVICE_TURN_HOST],
    expectedServerId: config.expectedServerId,
  };
}

/** Whether a server's public description of itself is that of the expected server. */
export function matchesServiceIdentity(document: unknown, config: ServiceEndpointConfig): boolean {
  if (!config.enabled || !isRecord(document)) return false;
  // The default stands in for a missing `deployment`, so missing and null both pass. One that is
  // present must be a record that names a logical origin.
  const { version, serverId, deployment = null } = document;
  if (version !== 1 || serverId !== config.expectedServerId) return false;
  return deployment === null || (isRecord(deployment) && isOneOf(deployment.publicOrigin, RIVU_LOGICAL_ORIGINS));
}
