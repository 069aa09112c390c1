import { type RefObject, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { CameraHandle } from '@/platform/camera-view';
import { type CameraControl, type CameraFacing, type CameraState, createCameraControl } from './camera-control';

type NativeCameraController = CameraState &
  Omit<CameraControl, 'open' | 'state' | 'watch' | 'followCall'> & {
    /** For the view, which the screen draws. */
    ref: RefObject<CameraHandle | null>;
  };

/** The camera, for as long as a screen is shown. Videos for a story may be larger. */
export function useNativeCamera(
  callBusy: boolean,
  defaultFacing: CameraFacing = 'back',
  forStory = false,
): NativeCameraController {
  const ref = useRef<CameraHandle>(null);
  const isCallBusy = useRef(callBusy);
  useLayoutEffect(() => {
    isCallBusy.current = callBusy;
  });
  const [control] = useState(() =>
    createCameraControl(() => ({ isCallBusy: isCallBusy.current, camera: ref.current }), defaultFacing, forStory),
  );
  useEffect(() => control.open(), [control]);
  useEffect(() => control.followCall(callBusy), [control, callBusy]);
  return { ...control, ...useSyncExternalStore(control.watch, control.state), ref };
}
