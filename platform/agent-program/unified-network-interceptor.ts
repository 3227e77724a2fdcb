// Loaded before the agent program, so that nothing it sends goes unrecorded.
import { installProviderRecorder } from './provider-recorder'

installProviderRecorder()
