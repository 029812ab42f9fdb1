export interface DeviceLocation {
  latitude: number;
  longitude: number;
  accuracyMeters: number;
  altitudeMeters: number | null;
  altitudeAccuracyMeters: number | null;
  headingDegrees: number | null;
  speedMetersPerSecond: number | null;
  capturedAt: number;
}

interface ReadOptions {
  enableHighAccuracy?: boolean;
  timeoutMs?: number;
  maximumAgeMs?: number;
}

/** Null when the device has no place to tell, refuses, or takes too long. */
export function readDeviceLocation({
  enableHighAccuracy = true,
  timeoutMs = 3000,
  maximumAgeMs = 60_000,
}: ReadOptions = {}): Promise<DeviceLocation | null> {
  return new Promise((resolve) => {
    if (!globalThis.navigator?.geolocation) return resolve(null);
    navigator.geolocation.getCurrentPosition(
      ({ coords, timestamp }) =>
        resolve({
          latitude: coords.latitude,
          longitude: coords.longitude,
          accuracyMeters: coords.accuracy,
          altitudeMeters: coords.altitude,
          altitudeAccuracyMeters: coords.altitudeAccuracy,
          headingDegrees: coords.heading,
          speedMetersPerSecond: coords.speed,
          capturedAt: timestamp,
        }),
      () => resolve(null),
      { enableHighAccuracy, timeout: timeoutMs, maximumAge: maximumAgeMs },
    );
  });
}
