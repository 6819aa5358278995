"""The interfaces of include/nolvaret for clients that call through the table of functions: id and methods.

A method's place in the table is its place here: place("FilePlayStart") == ("4F366170-...", 5).
Written by tests/client/interfaces_test.py, which also compares it with the headers.
"""

INTERFACES = {
    "ICgEngine": ("19E97A91-BB5A-4446-897A-6A6177AF963E", """
        QueryInterface AddRef Release Reserved3 Reserved4 Reserved5 Reserved6 Reserved7 Reserved8 Reserved9 Reserved10
        Reserved11 Reserved12 Reserved13 Reserved14 Reserved15 Reserved16 Reserved17 CgItemInfoGet Reserved19
        Reserved20 Reserved21 Reserved22 CgItemSet CgItemHide CgItemShow Reserved26 Reserved27 Reserved28 Reserved29
        Reserved30 Reserved31 Reserved32 Reserved33 Reserved34 Reserved35 Reserved36 Reserved37 Reserved38 Reserved39
        Reserved40 Reserved41 Reserved42 Reserved43 Reserved44 Reserved45 Reserved46 Reserved47 Reserved48 Reserved49
        Reserved50 Reserved51 Reserved52 Reserved53 Reserved54 Reserved55 Reserved56 Reserved57 Reserved58 Reserved59
        Reserved60 Reserved61 Reserved62 Reserved63 Reserved64 Reserved65 Reserved66 Reserved67 Reserved68 Reserved69
        CgCompositionPlay Reserved71 Reserved72 CgCompositionCheck Reserved74 Reserved75 Reserved76 Reserved77
        Reserved78 Reserved79 CgLoad Reserved81 Reserved82 CgFileTimeSet
    """),
    "ICgEngineTiming": ("19E97A92-BB5A-4446-897A-6A6177AF963E", """
        QueryInterface AddRef Release Reserved3 Reserved4 Reserved5 Reserved6 CgTimelineStart Reserved8 Reserved9
        Reserved10 Reserved11 Reserved12 Reserved13 Reserved14 Reserved15 Reserved16 CgItemTimingSet CgItemTimingReset
    """),
    "IClassFactory": ("00000001-0000-0000-C000-000000000046", """
        QueryInterface AddRef Release CreateInstance LockServer
    """),
    "IConnectionPoint": ("B196B286-BAB4-101A-B69C-00AA00341D07", """
        QueryInterface AddRef Release GetConnectionInterface GetConnectionPointContainer Advise Unadvise
        EnumConnections
    """),
    "IConnectionPointContainer": ("B196B284-BAB4-101A-B69C-00AA00341D07", """
        QueryInterface AddRef Release EnumConnectionPoints FindConnectionPoint
    """),
    "IDispatch": ("00020400-0000-0000-C000-000000000046", """
        QueryInterface AddRef Release GetTypeInfoCount GetTypeInfo GetIDsOfNames Invoke
    """),
    "IEnumConnectionPoints": ("B196B285-BAB4-101A-B69C-00AA00341D07", """
        QueryInterface AddRef Release Next Skip Reset Clone
    """),
    "IEnumConnections": ("B196B287-BAB4-101A-B69C-00AA00341D07", """
        QueryInterface AddRef Release Next Skip Reset Clone
    """),
    "IProvideClassInfo": ("B196B283-BAB4-101A-B69C-00AA00341D07", """
        QueryInterface AddRef Release GetClassInfo
    """),
    "ITypeInfo": ("00020401-0000-0000-C000-000000000046", """
        QueryInterface AddRef Release GetTypeAttr GetTypeComp GetFuncDesc GetVarDesc GetNames GetRefTypeOfImplType
        GetImplTypeFlags GetIDsOfNames Invoke GetDocumentation GetDllEntry GetRefTypeInfo AddressOfMember
        CreateInstance GetMops GetContainingTypeLib ReleaseTypeAttr ReleaseFuncDesc ReleaseVarDesc
    """),
    "IUnknown": ("00000000-0000-0000-C000-000000000046", """
        QueryInterface AddRef Release
    """),
    "IZAttributes": ("4F366001-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release AttributesGetCount AttributesGetByIndex AttributesRemove AttributesRemoveAll
        AttributesStringSet AttributesBoolSet AttributesIntSet AttributesDoubleSet AttributesHave AttributesStringGet
        AttributesIntGet AttributesBoolGet AttributesDoubleGet AttributesMultipleSet AttributesSave AttributesClone
        AttributesSet AttributesInfoGetCount AttributesInfoGetByIndex AttributesInfoGet AttributesValuesInfoGet
    """),
    "IZAudio": ("AE2BB519-CE4E-4288-B201-1CF2E047E1D1", """
        QueryInterface AddRef Release AudioSplitStringGet AudioSplitStringSet AudioTracksSetCount AudioTracksGetCount
        AudioTrackGetByIndex AudioChannelsPerTrackSet AudioChannelsPerTrackGet AudioTrackAdd AudioTrackRemove
    """),
    "IZAudioTrack": ("0957111A-BE87-489B-B1A5-33FED4006B54", """
        QueryInterface AddRef Release TrackLoudnessGet TrackModeSet TrackModeGet TrackIsVirtual TrackChannelsGet
        TrackChannelsSet TrackOrderSet TrackOrderGet TrackChannelOrderSet TrackChannelOrderGet TrackGainSet
        TrackGainGet TrackMuteSet TrackMuteGet
    """),
    "IZBreaks": ("0FE32D54-FCA6-4D09-831F-31589B1EFF73", """
        QueryInterface AddRef Release BreaksGetCount BreaksGetByIndex BreaksAdd BreaksCommandAdd BreaksRemove
        BreaksRemoveByIndex BreaksTimeSet
    """),
    "IZCallback": ("F8F37349-19AE-41D6-8848-43C0C2E7B410", """
        QueryInterface AddRef Release OnEvent OnFrame
    """),
    "IZDeckControl": ("7F366131-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release DeckOpen DeckClose DeckGetCurrentState DeckSetStandby DeckSendCommand
        DeckSendCommand_I DeckPlay DeckStop DeckTogglePlayStop DeckEject DeckGoToTimecode DeckFastForward DeckRewind
        DeckStepForward DeckStepBack DeckJog DeckShuttle DeckGetTimecodeString DeckGetTimecode DeckSetPreroll
        DeckGetPreroll DeckSetCaptureOffset DeckGetCaptureOffset DeckSetExportOffset DeckGetExportOffset
        DeckGetManualExportOffset DeckStartExport DeckStartCapture DeckGetDeviceID DeckAbort DeckCrashRecordStart
        DeckCrashRecordStop
    """),
    "IZDelay": ("52DB5EBD-1414-47F8-9AB8-50C35A4D67FE", """
        QueryInterface AddRef Release DelayCheck DelayRangeGet DelayClose
    """),
    "IZDevice": ("4F366180-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release DeviceGetCount DeviceGetByIndex DeviceSet DeviceGet DeviceShowProps
    """),
    "IZEvents": ("4F365161-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release GetTypeInfoCount GetTypeInfo GetIDsOfNames Invoke
    """),
    "IZEventsEvent": ("4F365171-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release GetTypeInfoCount GetTypeInfo GetIDsOfNames Invoke
    """),
    "IZEventsFrame": ("4F365172-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release GetTypeInfoCount GetTypeInfo GetIDsOfNames Invoke
    """),
    "IZFBuffer": ("04FBCB23-887B-4AEB-B30C-408E98E6B397", """
        QueryInterface AddRef Release BufferSharedIdGet
    """),
    "IZFBuffersAllocator": ("04FBCB24-887B-4AEB-B30C-408E98E6B397", """
        QueryInterface AddRef Release Reserved3 ZFBufferTransferIPC ZFBufferAllocPacket
    """),
    "IZFConfig": ("CC4945E3-415E-40E5-9751-3F61CCEB671A", """
        QueryInterface AddRef Release LoadSettings SaveSettings
    """),
    "IZFFactory": ("4F365010-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release ZFFrameCreatePlain ZFFrameCreateFromFile ZFFrameCreateFromMem ZFFrameClone
        ZFFrameMakeLocal
    """),
    "IZFFrame": ("4F377000-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release ZFAllGet ZFAVPropsGet ZFAVPropsSet ZFTimeGet ZFTimeSet ZFVideoGetBytes
        ZFAudioGetBytes ZFAudioSet ZFAudioAlloc ZFAudioChannelGetBytes ZFAudioChannelsUpdate ZFAudioGain ZFDataGet
        ZFDataSet ZFClone ZFConvert ZFOverlay ZFPrint ZFGetProcessID
    """),
    "IZFPacket": ("04FBCF64-887B-4AEB-B30C-408E98E6B397", """
        QueryInterface AddRef Release PacketInfoGet PacketTimeGet PacketStreamInfoGet
    """),
    "IZFProcess": ("B22982B5-E0D5-4977-847D-868F5F0BB90F", """
        QueryInterface AddRef Release
    """),
    "IZFProps": ("4F366720-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release PropsSet PropsGet PropsGetCount PropsGetByIndex PropsRemove PropsInfoGet
        PropsOptionGetCount PropsOptionGetByIndex PropsOptionSetByIndex PropsOptionGet
    """),
    "IZFSideData": ("04FBC164-877B-4AEB-B30C-408E98E6B397", """
        QueryInterface AddRef Release ZFDataGetByIndex ZFDataGet ZFDataSet ZFObjGetByIndex ZFObjGet ZFObjSet
        ZFStrGetByIndex ZFStrGet ZFStrSet
    """),
    "IZFile": ("4F366170-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release FileNameSet FileNameGet FilePlayStart FilePlayPause FilePlayStop FileStateGet
        FilePosSet FilePosGet FileInOutSet FileInOutGet FileRateSet FileRateGet FileFrameGet FilePosSetTC FilePosGetTC
        FileInOutSetTC FileInOutGetTC FileFrameGetByTC
    """),
    "IZFormat": ("C20ED957-E517-4E34-A349-A043FD642F7D", """
        QueryInterface AddRef Release FormatVideoGetCount FormatVideoGetByIndex FormatVideoSet FormatVideoGet
        FormatAudioGetCount FormatAudioGetByIndex FormatAudioSet FormatAudioGet
    """),
    "IZFrame": ("4F366000-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release FrameAVPropsGet FrameAVPropsSet FrameTimeGet FrameTimeSet FrameVideoGetBytes
        FrameAudioGetBytes FrameDataGet FrameDataGetByIndex FrameDataSet FrameClone FrameCut
    """),
    "IZFrameConverter": ("B22982B1-E0D5-4977-847D-868F5F0BB90F", """
        QueryInterface AddRef Release Convert
    """),
    "IZItem": ("DBA2F716-AB2A-4770-A093-4BB7F09862B0", """
        QueryInterface AddRef Release FileNameSet FileNameGet FilePlayStart FilePlayPause FilePlayStop FileStateGet
        FilePosSet FilePosGet FileInOutSet FileInOutGet FileRateSet FileRateGet FileFrameGet FilePosSetTC FilePosGetTC
        FileInOutSetTC FileInOutGetTC FileFrameGetByTC ItemTypeGet ItemStartTimeSet ItemTimesGet ItemPlayTimeGet
        ItemCommandSet ItemCommandGet ItemInnerGet ItemCommandExecute ItemPosGet
    """),
    "IZNode": ("4F366002-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release AttributesGetCount AttributesGetByIndex AttributesRemove AttributesRemoveAll
        AttributesStringSet AttributesBoolSet AttributesIntSet AttributesDoubleSet AttributesHave AttributesStringGet
        AttributesIntGet AttributesBoolGet AttributesDoubleGet AttributesMultipleSet AttributesSave AttributesClone
        AttributesSet AttributesInfoGetCount AttributesInfoGetByIndex AttributesInfoGet AttributesValuesInfoGet
        NodeNameGet NodeNameSet NodeValueGet NodeValueSet NodePathGet NodeParentGet NodeDetach NodeGetCount
        NodeGetByIndex NodeAdd NodeGet NodeRemove NodeRemoveAll NodeParse NodeSave NodeClone NodeSet NodeInfoGet
    """),
    "IZObject": ("4F366100-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release ObjectNameSet ObjectNameGet ObjectStart ObjectClose ObjectStateGet
        ObjectCallbackSet ObjectCallbackSetFunc ObjectCommandExecute ObjectVirtualSourceCreate ObjectFrameGet
        ObjectGetInternal
    """),
    "IZPacketDecoder": ("04FBCF79-887B-4AEB-B30C-408E98E6B397", """
        QueryInterface AddRef Release Reserved3 PacketDecode DecoderClose
    """),
    "IZPersist": ("4F366030-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release PersistSaveToFile PersistSaveToString PersistLoad
    """),
    "IZPlaylist": ("EBFE28C7-6B81-458B-AE0A-3477FB522599", """
        QueryInterface AddRef Release PlaylistGetCount PlaylistGetByIndex PlaylistAdd PlaylistCommandAdd
        PlaylistRemove PlaylistRemoveByIndex PlaylistReorder PlaylistPosSet PlaylistPosGet PlaylistBackgroundSet
        PlaylistBackgroundGet PlaylistGetByOffset
    """),
    "IZPlugin": ("B95FFB87-DB6A-45AD-BA16-C66513B84345", """
        QueryInterface AddRef Release OnMediaReceive OnMediaEnd OnMediaFlush
    """),
    "IZPlugins": ("83C463DB-4060-4D75-B72C-9958633B1275", """
        QueryInterface AddRef Release PluginsGetCount PluginsGetByIndex PluginsAdd PluginsRemove PluginsAddVB6
        PluginsGetByIndexVB6 PluginsReorder
    """),
    "IZPreview": ("99432268-9C0C-4AD0-9032-3523925C102D", """
        QueryInterface AddRef Release PreviewEnable PreviewWindowSet PreviewFullScreen PreviewIsFullScreen
        PreviewAudioVolumeSet PreviewAudioVolumeGet PreviewSetCursor PreviewIsEnabled PreviewWindowSetVB6
    """),
    "IZProps": ("4F366020-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release PropsSet PropsGet PropsGetCount PropsGetByIndex PropsRemove PropsInfoGet
        PropsOptionGetCount PropsOptionGetByIndex PropsOptionSetByIndex PropsOptionGet
    """),
    "IZReceiver": ("4F366140-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release ReceiverChannelAdd ReceiverChannelAddByName ReceiverChannelRemove
        ReceiverChannelGetCount ReceiverChannelGetByIndex ReceiverPutFrame ReceiverPutFlush ReceiverPutEOS
    """),
    "IZScheduler": ("286ADFF7-DC9F-4C99-A310-EE307135BF8F", """
        QueryInterface AddRef Release SchedulerGetCount SchedulerGetByIndex SchedulerGetByTime SchedulerGetNext
        SchedulerCommandAdd SchedulerAdd SchedulerRemove SchedulerRemoveByIndex SchedulerStatGet
    """),
    "IZSenders": ("4F366155-473F-4AD5-A5C2-428FE0C8E03E", """
        QueryInterface AddRef Release SendersGetCount SendersGetByIndex SendersGet
    """),
    "IZSource": ("CD799F70-3FD4-4237-92D4-D187B588D999", """
        QueryInterface AddRef Release SourceFrameGet SourceFrameGetEx
    """),
}


def place(method, interface=None):
    """The id of the interface that has the method, and the method's place. Name the interface where several have it."""
    for name, (interface_id, methods) in INTERFACES.items():
        if interface in (None, name) and method in methods.split():
            return interface_id, methods.split().index(method)
    raise KeyError(method)
